/*
 * Follows motion from models to grids to the area that frames share. Models become node positions
 * in Q8, limited to a fixed range; alignment estimates them from drawn frames with a known shift;
 * coverage then reads the models, or the grids once they are marked done, to list the frames that
 * can be used and the rectangle they have in common.
 */
#include <gtest/gtest.h>

#include "gloaming/control/motion/coverage.h"
#include "gloaming/control/motion/grid_synthesis.h"
#include "gloaming/control/test_frames.h"

namespace lowlux::gloaming {
namespace {

Model shiftBy(float x, float y) { return {{1, 0, x, 0, 1, y, 0, 0, 1}}; }

// 10.7 * 256 = 2739.2 loses its fraction, and -76.8 becomes -76. The range ends at 16384 pixels,
// with the lower end one step short of the upper; NAN goes to the upper end, so that it reads as
// far outside.
TEST(MotionGrid, PositionsRoundTowardsZeroAndStayInRange) {
  const std::pair<float, i32> cases[] = {
      {10.7f, 2739}, {-0.3f, -76}, {1e9f, 1 << 22}, {-INFINITY, -(1 << 22) + 1}, {NAN, 1 << 22}};
  for (const auto& [position, expected] : cases) EXPECT_EQ(toQ8(position), expected);
}

TEST(GridSynthesis, TakesTheLabelledTheCellsOrTheGlobalModel) {
  constexpr Size kFrame{63, 40};
  MotionGrid grid(nullptr, gridSizeFor(kFrame));
  const Model cells[] = {shiftBy(1, 0), shiftBy(2, 0), shiftBy(3, 0), shiftBy(4, 0)};
  const Model labelled = shiftBy(9, 0);
  // The labels are at quarter size, so this marks pixels 16 to 19 in rows 0 to 19. Only the nodes
  // at (16, 0) and (16, 16) fall there and take the labelled model; 255 leaves a node to its cell.
  // The cells split the frame at 31.5 and 20, and nodes beyond the frame, such as column 64, use
  // the last cell.
  const auto labels =
      test::drawPlane<u8>({16, 10}, [](int x, int y) { return x == 4 && y < 5 ? 128 : 255; });
  FrameModels models{{{2, 0, 0, 0, 2, 0, 1.0f / 16, 0, 1}}, 2, cells, labels, &labelled};
  SynthesizeMotionGrids(models, kFrame, grid);
  const auto shifts = test::drawPlane<int>(
      grid.x.size(), [&](int c, int r) { return grid.x.at(c, r) / 256 - 16 * c; });
  EXPECT_TRUE(test::samePlanes(
      shifts, test::planeFromRows<int>(
                  {{1, 9, 2, 2, 2}, {1, 9, 2, 2, 2}, {3, 3, 4, 4, 4}, {3, 3, 4, 4, 4}})));

  // With a mesh of one the global model applies. It divides by x / 16 + 1, so node (3, 3) at pixel
  // 48 gives 96 / 4 = 24.
  models.meshSize = 1;
  SynthesizeMotionGrids(models, kFrame, grid);
  EXPECT_EQ(grid.x.at(3, 3), 24 * 256);
  EXPECT_EQ(grid.y.at(1, 1), 16 * 256);
}

TEST(AlignFrames, TheModeAndTheSceneMaskChooseWhetherGridsOfAnyStepAreFilled) {
  constexpr Size kSize{320, 240};
  const auto tiles = test::randomPlane<int>({40, 30}, 20, 235);
  test::Random random;
  std::vector<Image> frames;
  for (const int shift : {3, 0}) {
    frames.push_back(drawImage(kSize, kNv21, [&](int, int x, int y) {
      return tiles.at((x + shift) / 12, y / 12) + random.between(-4, 4);
    }));
  }
  const auto mask = test::drawPlane<u8>(kSize, [](int x, int) { return x < 160 ? 255 : 0; });
  const struct {
    int mode;
    bool withMask;
    int step;
    bool aligns;
  } cases[] = {{kAlignPerFrame, false, 8, true},
               {kAlignBatch, false, 16, true},
               {kAlignBatch, true, 8, true},
               {kAlignNone, false, 16, false},
               {kAlignNoneWithSceneMask, false, 16, true},
               {kAlignNoneWithSceneMask, true, 16, false}};
  const GloamingHandle engine = makeEngine();
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    GloamingParams params;
    params.alignMode = c.mode;
    Alignment alignment;
    ASSERT_EQ(AlignFrames(*engine, {recordsOf(frames)}, c.withMask ? mask.view() : Plane<u8>(),
                          params, alignment, c.step),
              kOk);
    ASSERT_EQ(alignment.grids.done, c.aligns);
    if (!c.aligns) continue;
    // Both steps pick the node at pixel (240, 128), in the half that the mask leaves at 0. The
    // content sits 3 pixels further right in frame 1, hence 243, within a quarter of a pixel.
    EXPECT_NEAR(alignment.grids.frames[1].x.at(240 / c.step, 128 / c.step), 243 * 256, 64);
    EXPECT_NEAR(coverageOf(alignment, 0, kSize).validRect.right, 310, 2);
  }
}

TEST(Coverage, ListsTheUsableFramesAndWhatTheyAllShow) {
  constexpr Size kSize{800, 640};
  Alignment alignment;
  alignment.status = {kOk, kOk, kMovedFar, kFaceModelReplaced};
  for (const Point<float> shift : {Point<float>{-9, 2}, {0, 0}, {300, 0}, {0, 48}}) {
    alignment.models.push_back(shiftBy(shift.x, shift.y));
    alignment.grids.frames.push_back(shiftedGrid(kSize, {toQ8(shift.x), toQ8(shift.y)}));
  }
  // Without grids, frame 3 is not listed although its shift of 48 still cuts the rectangle to 640
  // - 48 = 592. Frame 2 does neither, or the right edge would be near 500.
  const Coverage byModels = coverageOf(alignment, 1, kSize);
  EXPECT_EQ(byModels.frames, (std::vector{0, 1}));
  EXPECT_EQ(byModels.validRect, (Rect{10, 0, 800, 592}));

  // Once the grids are done, frame 3 joins the list, and the rectangle shrinks to multiples of 8.
  alignment.grids.done = true;
  const Coverage byGrids = coverageOf(alignment, 1, kSize);
  EXPECT_EQ(byGrids.frames, (std::vector{0, 1, 3}));
  EXPECT_EQ(byGrids.validRect, (Rect{16, 0, 792, 584}));
}

}  // namespace
}  // namespace lowlux::gloaming
