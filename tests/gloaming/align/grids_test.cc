/*
 * Checks the steps that lead from a mask and a dense flow to a position grid, mostly on small
 * inputs whose results can be worked out by hand. Masks are grown around a face and summed up in
 * cells, flow and model maps are merged into nodes 16 pixels apart, and the step at a mask's edge
 * is smoothed. The dense flow runs on shifted photographs: a preset is chosen, the setup builds
 * levels from the reference, and then a frame is matched, starting from a model flow and limited
 * to a region of patches.
 */
#include "gloaming/align/dense/dense_flow.h"
#include "gloaming/align/grids/face_region.h"
#include "gloaming/align/grids/position_grids.h"
#include "gloaming/align/moved_scene.h"

namespace lowlux::gloaming::align {
namespace {

using namespace test;

struct Grid {
  explicit Grid(Size nodes) : x(nullptr, nodes, 0), y(nullptr, nodes, 0) {}
  // The result views x and y, so it is valid only as long as this Grid.
  operator PositionGrid() { return {x, y}; }

  OwnedPlane<float> x, y;
};

TEST(FaceRegion, GrowsIntoTheMaskButNotPastTheChin) {
  using enum OrientationCode;
  const auto full = flatPlane<u8>({400, 330}, 255), empty = flatPlane<u8>({400, 330}, 0);
  constexpr Rect kFace{160, 160, 288, 288};
  // The face is 128 pixels wide and high. Without a mask each side moves out by 8; in a full mask
  // three sides move by 72 and the chin's side still by 8. That side is the bottom for k0, the
  // right for k90, the left for k270 and the top for k180. Where 72 would lead to row 360, the
  // plane of 330 rows ends the region at 329.
  EXPECT_EQ(FaceRegionGrow(kFace, empty, k0), (Rect{152, 152, 296, 296}));
  EXPECT_EQ(FaceRegionGrow(kFace, full, k0), (Rect{88, 88, 360, 296}));
  EXPECT_EQ(FaceRegionGrow(kFace, full, k90), (Rect{88, 88, 296, 329}));
  EXPECT_EQ(FaceRegionGrow(kFace, full, k270), (Rect{152, 88, 360, 329}));
  EXPECT_EQ(FaceRegionGrow(kFace, full, k180), (Rect{88, 152, 360, 329}));
}

TEST(FaceRegion, CellsTakeTheLabelOfTheirMajority) {
  auto mask = drawPlane<u8>({113, 120}, [](int, int y) { return y < 26 ? 255 : 0; });
  MarkFaceRegion(mask, {0, 10, 10, 40});
  const MaskCellSummary summary = SummariseMaskCells(mask);
  EXPECT_EQ(summary.fine.labels[0], Label::kMasked);
  EXPECT_EQ(summary.fine.labels[11], Label::kNone);  // three of its ten columns exist
  // Cells of ten pixels make 12 columns of the 113, so label 24 starts the third row of cells. Its
  // pixel rows 20 to 29 lie within the face's rows 10 to 39.
  EXPECT_EQ(summary.fine.labels[24], Label::kFace);
  EXPECT_EQ(summary.middle.labels[0], Label::kFace);
  EXPECT_EQ(summary.middle.labels[6], Label::kNone);
  EXPECT_EQ(summary.coarse.labels[1], Label::kMasked);
  // Rows 0 to 25 are masked, and 26 of the 40 rows of a cell give 0.65.
  EXPECT_FLOAT_EQ(summary.coarse.shares[1], 0.65f);
}

TEST(PositionGrids, TakeTheDenseFlowInTheMaskAndWhereItAgreesAroundIt) {
  constexpr Size kWork{32, 16};
  const auto mask = drawPlane<u8>({128, 64}, [](int x, int) { return x / 16 == 2 ? 255 : 0; });
  const GridMasks masks = BuildGridMasks(nullptr, mask, kWork);
  OwnedPlane<Point<float>> model(nullptr, kWork), dense(nullptr, kWork, {2.5, 0});
  // The work size is a quarter of the image, so the model's shift of 8 pixels becomes a flow of 2.
  // The dense flow is 2.5, and 5 in columns 8 to 15.
  ModelToFlowMaps({}, shiftBy(8, 0).as<float>(), {}, 4, model);
  fillPlane(dense.crop({8, 0, 16, 16}), {5, 0});
  Grid grid({10, 6});
  FillGridsFromDenseFlow(dense, model, masks, 4, 16, grid);
  // Node 0 takes the model: 0 + 4 * 2 = 8. Node 1 is near the mask, where 2.5 is close enough to
  // 2, and gets 16 + 10 = 26. Node 2 is in the mask and takes the dense flow as it is: 32 + 20 =
  // 52. At node 3 the dense 5 is too far from 2, which leaves 48 + 8 = 56. Row 5 lies at y = 80,
  // below the picture's 64 rows, and must be filled too.
  EXPECT_TRUE(samePlanes(grid.x.rows({5, 6}),
                         planeFromRows<float>({{8, 26, 52, 56, 72, 88, 104, 120, 136, 152}})));
  EXPECT_EQ(grid.y.at(9, 5), 80);
}

TEST(PositionGrids, AreSmoothedOnlyAtTheMasksEdge) {
  for (const auto& [smooth, inside] :
       {std::pair(&SmoothGridAtMaskBoundary, 255), std::pair(&SmoothGridAtFaceBoundary, 128)}) {
    const auto mask = drawPlane<u8>({128, 64}, [v = inside](int x, int) { return x > 50 ? v : 0; });
    Grid grid({10, 6});
    fillPlane(grid.x.crop({4, 0, 10, 6}), 8);
    smooth(nullptr, mask, 16, grid);
    // The mask begins at column 51, between node 3 at 48 and node 4 at 64. In the row compared
    // these two nodes change, and the others keep their 0 or 8.
    EXPECT_TRUE(samePlanes(grid.x.rows({0, 1}),
                           planeFromRows<float>({{0, 0, 0, 2.5, 6.5, 8, 8, 8, 8, 8}})));
  }
}

TEST(DenseFlow, HasLevelsThatHoldAPatch) {
  // Each level halves the one before and must still hold 8 pixels: 130 rows give 130, 65, 32, 16
  // and 8. The shorter side does not decide alone, since 100 x 100 gets one level less than 320 x
  // 100.
  for (const auto& [size, levels] : {std::pair(Size{1000, 130}, 5),
                                     {{320, 100}, 4},
                                     {{100, 100}, 3},
                                     {{1000, 31}, 2},
                                     {{9, 8}, 1}}) {
    DenseFlowContext context;
    ASSERT_EQ(DenseFlowSetup(context, nullptr, flatPlane<u8>(size, 9).view()), kOk);
    EXPECT_EQ(std::ssize(context.levels), levels);
  }
  DenseFlowContext context;
  EXPECT_EQ(DenseFlowSetup(context, nullptr, flatPlane<u8>({50, 7}, 9).view()), kInvalidArgument);
}

TEST(DenseFlow, CorrectsAFarFlowInsideItsRegionOnly) {
  constexpr Size kSize{403, 101};
  DenseFlowContext context;
  DenseFlowSetPreset(context, DensePreset::kFullSize);
  ASSERT_EQ(DenseFlowSetup(context, nullptr, photographShifted(kSize).view()), kOk);
  const auto frame = photographShifted(kSize, {201.5, -2.25});
  const OwnedPlane<Point<float>> model(nullptr, kSize, {200, 0});
  // The region has an entry for each patch, not for each pixel. With patches of 8 pixels, 4 apart,
  // entry 40 starts at pixel 160. The crop up to column 120 is thus inside, and column 301 is
  // outside, where the model's flow must come back unchanged.
  const auto region =
      drawPlane<u8>(patchGridOf(kSize), [](int j, int) { return j < 40 ? 255 : 0; });
  const auto flow = DenseFlowFrame(context, nullptr, frame, model, region);
  // A flow left at the model would be off by (1.5, -2.25), a length of 2.7.
  double error = 0;
  forEachSample(
      [&](Point<float> f) {
        error += lengthOf({f.x - 201.5, f.y + 2.25});
      },
      flow.crop({20, 20, 120, 80}));
  EXPECT_LT(error / (100 * 60), 1);  // The blend's truncated reciprocals shorten a flow by 0.4 %.
  EXPECT_EQ(flow.at(301, 51), (Point<float>{200, 0}));
}

TEST(DenseFlow, EveryPresetGivesAFlowOfFullSize) {
  constexpr Size kSize{203, 150};
  const auto frame = photographShifted(kSize, {3, -2.25});
  const OwnedPlane<Point<float>> model(nullptr, kSize, {});
  DenseFlowContext context;
  using enum DensePreset;
  for (const auto& [preset, patches] :
       {std::pair(kFullSize, Size{49, 36}), {kQuarterSize, {11, 8}}, {kHalfSize, {32, 23}}}) {
    DenseFlowSetPreset(context, preset);
    ASSERT_EQ(DenseFlowSetup(context, nullptr, photographShifted(kSize).view()), kOk);
    // The preset decides the patch grid, so a region can be sized only after the setup. At full
    // size 203 columns give (203 - 8) / 4 + 1, rounded down to 49.
    ASSERT_EQ(context.regionSize(), patches);
    const auto region = flatPlane<u8>(patches, 255);
    const auto flow = DenseFlowFrame(context, nullptr, frame, model, region);
    ASSERT_EQ(flow.size(), kSize);
    double error = 0;
    forEachSample(
        [&](Point<float> f) {
          error += lengthOf({f.x - 3, f.y + 2.25});
        },
        flow.crop({20, 20, 170, 120}));
    EXPECT_LT(error / (150 * 100), 0.3) << patches.width;
  }
  DenseFlowContextInit(context);
  EXPECT_TRUE(context.levels.empty());
  EXPECT_EQ(context.finestScale, 0);
}

TEST(DenseFlow, CopiesLevelsAndJoinsPlanes) {
  OwnedPlane<u8> copy(nullptr, {3, 2});
  // The copy is a column wider and a row lower than its source: the last column is repeated and
  // the third row left out.
  DenseResize(planeFromRows<u8>({{1, 2}, {3, 4}, {5, 6}}).view(), copy, 1);
  EXPECT_TRUE(samePlanes(copy, planeFromRows<u8>({{1, 2, 2}, {3, 4, 4}})));

  const auto x = planeFromRows<float>({{1, 2}}), y = planeFromRows<float>({{3, 4}});
  OwnedPlane<Point<float>> flow(nullptr, x.size());
  InterleaveFlowPlanes(x, y, flow);
  EXPECT_EQ(flow.at(1, 0), (Point<float>{2, 4}));
}

// Entry n is 65536 / n, rounded down and capped at 65535. For 1020 the exact 64.25 becomes 64, a
// loss of 0.4 %.
constexpr auto kNorms = BuildReciprocalTable<1024>(16);
static_assert(kNorms[1] == 65535 && kNorms[3] == 21845 && kNorms[255] == 257 && kNorms[1020] == 64);

}  // namespace
}  // namespace lowlux::gloaming::align
