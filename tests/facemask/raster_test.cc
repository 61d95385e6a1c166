/*
 * Checks edits, filters, turns, measures and component labelling on small masks. Most edits run
 * from one table: the text is turned into a mask, the edit changes it in place, and the mask is
 * turned back into text for comparison. The remaining tests chain calls on shared planes, so a
 * later expectation often depends on what an earlier call left behind.
 */
#include <functional>

#include "facemask/cut/trimap.h"
#include "facemask/raster/components.h"
#include "facemask/raster/geometry.h"
#include "facemask/raster/morphology.h"
#include "facemask/raster/runs.h"
#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

// The mask is often both input and output, so an edit that reads pixels it has already changed
// would show up here. In "close", radius 1 bridges the gap of one pixel but not the gap of three,
// and padding keeps the pixels at both ends. In "threshold" the limit is strict: 4 stays and 5
// becomes 255.
TEST(MaskEdits, GiveTheseResults) {
  using M = MaskPlaneView;
  const Art dot{".....", ".....", "..#..", ".....", "....."};
  const Art plus{".....", "..#..", ".###.", "..#..", "....."};
  // The left ring has its hole at (2, 2) and the right one at (6, 3), so a guide can cover one and
  // not the other.
  const Art rings{".........", ".###.....", ".#.#.###.", ".###.#.#.", ".....###.", "........."};
  const struct {
    const char* name;
    std::function<void(M)> edit;
    Art before;
    Art after;
  } cases[] = {
      {"close", [](M m) { MaskRasterClosePadded(nullptr, m, 1); }, {"#.#...#"}, {"###...#"}},
      {"dilate", [](M m) { MaskRasterDilateCross(nullptr, m, 1); }, dot, plus},
      {"erode", [](M m) { MaskRasterErodeCross(nullptr, m, 1); }, plus, dot},
      {"cross close", [](M m) { MaskRasterCrossClose(nullptr, m, 1); }, dot, plus},
      {"smooth",
       [](M m) { MaskRasterSmoothThreshold(nullptr, m, 1, 1, 100, 130); },
       {"#..#+", "#.##.", "##..3"},
       {"#..#+", "###..", "##..."}},
      {"disc fill",
       [](M m) { MaskRasterDiscFill(nullptr, m, 1, 5); },
       {".8.", "116", ".3."},
       {".8.", "126", ".3."}},
      {"decay",
       [](M m) { MaskRasterGrowDecay(nullptr, m, 1, 2, 9); },
       {"....", "9...", "...."},
       {"....", "975.", "...."}},
      {"threshold",
       [](M m) { MaskRasterThreshold(m, m, 4, ThresholdMode::kSetAbove); },
       {"345"},
       {"34#"}},
      {"shift",
       [](M m) {
         // The 3 at (0, 1) moves to (1, 0). Pixels with no source inside the mask become 0.
         MaskRasterShift(nullptr, m, {1, -1});
       },
       {"12", "34"},
       {".3", ".."}},
      {"zoom",
       [](M m) {
         // Column 2 stays fixed and column x reads from 2 + (x - 2) / 2. Column 1 reads 1.5, cut
         // to 1, and so gets the 2.
         MaskRasterScaleAbout(nullptr, m, {2, 0}, {}, 2);
       },
       {"12345"},
       {"22334"}},
      {"pad",
       [](M m) { MaskRasterCopyPadded(maskOf({"12"}).view(), m, 7); },
       {"...", "..."},
       {"127", "777"}},
      {"pad colours",
       [](M m) {
         const Colour colour{1, 2, 3};
         MaskRaster<Colour> padded = MaskRasterCreate<Colour>(nullptr, {2, 1});
         MaskRasterCopyPadded(ConstColourPlane{&colour, 1, 1, 1}, padded, 7);
         // Each colour pixel is laid out as a row of three mask pixels, so that the text shows its
         // channels. The first is the source pixel and the second the padding.
         for (int y = 0; y < 2; ++y) std::ranges::copy(padded.at(y, 0), m.row(y));
       },
       {"...", "..."},
       {"123", "777"}},
      {"resize",
       [](M m) {
         // Twice the size means that column x reads position x / 2, held at the last pixel. In the
         // first row column 1 is 2.5, cut to 2, and columns 2 and 3 are both 5.
         MaskRasterResizeQ7(maskOf({".5", "49"}).view(), m);
       },
       Art(4, "...."),
       {".255", "2477", "4699", "4699"}},
      {"paste",
       [](M m) {
         // Each source pixel covers two columns. The larger value wins, so the 1 disappears under
         // the 3s.
         MaskRasterPasteMax(maskOf({"159"}).view(), {1, 0, 7, 1}, m);
       },
       {"33333333"},
       {"33559933"}},
      {"paste just below the mask",
       [](M m) {
         // The target has no height and starts one row past the mask, yet its values must land in
         // the last row.
         MaskRasterPasteMax(maskOf({"59"}).view(), {0, 2, 2, 2}, m);
       },
       {"33", "33"},
       {"33", "59"}},
      {"sample",
       [](M m) {
         // A step of 2 reads columns 0 and 2. The last two pixels have no sample and keep their 9.
         MaskPlaneSampleRect(maskOf({"12345", "....."}).view(), m, {0, 0, 4, 1}, 2);
       },
       {"9999"},
       {"1399"}},
      {"soft min", [](M m) { MaskPlaneSoftMin(maskOf({"91"}).view(), m); }, {"15"}, {"32"}},
      {"subtract",
       [](M m) { copyPlane(MaskRasterSubtract(nullptr, m, maskOf({"##5"}).view()).view(), m); },
       {"#5#"},
       {".5#"}},
      {"boundary", [&](M m) { MaskMarkBoundary(maskOf(dot).view(), m, 1, kFace, kFace); }, dot,
       plus},
      {"holes",
       [](M m) { MaskFillHoles(nullptr, m, 0); },
       {"#######", "#.#####", "####.##", "#######", "#######"},
       {"#######", "#.#####", "#######", "#######", "#######"}},
      {"guided holes",
       [&](M m) {
         // The guide covers columns 0 to 3, so only the left ring is filled.
         MaskFillHolesGuided(nullptr, m, 0, maskOf({9, 6}, {{0, 0, 4, 6}}).view());
       },
       rings,
       {".........", ".###.....", ".###.###.", ".###.#.#.", ".....###.", "........."}},
      {"short runs", [](M m) { MaskClearShortRuns(m, 3); }, {"##.###.##"}, {"...###..."}},
      {"thin runs",
       [](M m) { MaskRemoveThinRuns(m, 2); },
       {"...###...", ".........", "##.###.##"},
       {".........", ".........", "...###.##"}},
      {"runs outside",
       [](M m) {
         MaskRemoveThinRunsOutside(m, {3, 0, 7}, 3);
       },
       {"##.##.#.##."},
       {"...##......"}},
      {"band",
       [](M m) { MaskTrimapBand(nullptr, m, 2); },
       dot,
       {"..+..", "..+..", "+++++", "..+..", "..+.."}},
      {"border band",
       [](M m) { MaskTrimapBand(nullptr, m, 1); },
       Art(5, "#####"),
       {"+++++", "+++++", "+###+", "+++++", "+++++"}},
      {"distance band",
       [](M m) { MaskTrimapFromDistance(nullptr, m, 1); },
       dot,
       {".....", "..+..", ".+++.", "..+..", "....."}},
  };
  for (const auto& [name, edit, before, after] : cases) {
    // Each case draws its own mask, so cases cannot affect one another.
    auto mask = maskOf(before);
    edit(mask);
    EXPECT_EQ(artOf(mask), after) << name;
  }
}

TEST(MaskBuffers, AreEmptyOnceReleased) {
  MaskRectBuffer buffer = MaskRectBufferCreate(nullptr, {2, 3, 7, 5});
  MaskBufferPair pair = MaskBufferPairCreate(nullptr);
  MaskRaster<> raster = maskOf({"12"});
  // The source is a view of the very raster that is assigned to. The pixels must still be there
  // afterwards.
  MaskRasterAssign(nullptr, MaskRasterFromPlaneView(MaskPlaneViewFromRaster(raster)), raster);
  EXPECT_EQ(artOf(raster), Art{"12"});
  EXPECT_EQ(buffer.plane.pitch, 8);
  EXPECT_EQ(pair[1].size(), 32768u);
  MaskRectBufferRelease(buffer);
  MaskBufferPairRelease(pair);
  MaskPlaneViewRelease(raster);
  EXPECT_FALSE(buffer.plane.data || pair[0].data() || raster.data);
}

TEST(MaskFilters, TruncateAndLeaveTheBorder) {
  auto grey = test::flatPlane<u8>({6, 5}, 200);
  MaskRasterBoxFilter(nullptr, grey, 2);
  // Only (6 - 4) * (5 - 4) = 2 pixels have a full 5 by 5 window. The rest keep 200, while these
  // two lose one to truncation even though the plane is flat.
  EXPECT_EQ(countOf(grey, 199), 2);
  auto colours = drawColours({3, 3}, [](MaskPoint p) {
    return Colour{200, u8(p.x * p.x * 30), 0};
  });
  MaskRasterBoxFilterRgb(nullptr, colours, 1);
  // The second channel averages 0, 30 and 120 to 50 and, like the first, comes out one lower.
  EXPECT_EQ(colours.at(1, 1), (Colour{199, 49, 0}));

  auto block = maskOf({21, 21}, {{7, 7, 14, 14}});
  block.at(10, 10) = 0;
  MaskCloseDisc3(nullptr, block, kFace);
  // Closing fills the hole and must not grow the 7 by 7 square: 49 pixels.
  EXPECT_EQ(countOf(block), 49);
  MaskRasterEdgeFade(nullptr, block, 1, 3);
  // The outer ring has 49 - 25 = 24 pixels and the next 25 - 9 = 16. Each ring gets one fade
  // value.
  EXPECT_EQ(countOf(block, 152), 24);
  EXPECT_EQ(countOf(block, 203), 16);
}

TEST(MaskGeometry, TurnsAndReturns) {
  // Sides are measured between pixel centres, so 100 by 50 spans 99 by 49. At 45 degrees a span of
  // 100 each way gives 141.
  EXPECT_EQ(MaskRotatedBoxSize({100, 50}, 90), (Size{49, 99}));
  EXPECT_EQ(MaskRotatedBoxSize({101, 101}, 45), (Size{141, 141}));
  MaskRaster<> raster = maskOf({"123", "456"});
  MaskRasterRotate90(nullptr, raster, raster);
  EXPECT_EQ(artOf(raster), (Art{"41", "52", "63"}));
  // The turns add up: 90 + 180 + 270 degrees is one full turn and a half, so the digits end in
  // reverse order.
  MaskRasterRotate180(nullptr, raster, raster);
  MaskRasterRotate270(nullptr, raster, raster);
  EXPECT_EQ(artOf(raster), (Art{"654", "321"}));
  MaskRaster<MaskPoint> map;
  // Even a turn by 0 goes through the span rule, so 3 by 2 pixels shrink to 2 by 1. The map filled
  // here is what the next call needs to lead back to the old size.
  MaskRasterRotate(nullptr, raster, 0, raster, map);
  EXPECT_EQ(artOf(raster), Art{"21"});
  MaskRasterUnrotate(nullptr, map, raster, raster);
  EXPECT_EQ(artOf(raster), (Art{"222", "221"}));
  // A gap closes when three of its four neighbours are full.
  const auto unmoved = test::drawPlane<MaskPoint>({6, 3}, [](int x, int y) {
    return MaskPoint{x, y};
  });
  // In the middle row, column 1 has full neighbours above, left and right and closes. Column 4 has
  // only two and stays open.
  raster = maskOf({"######", "#.##..", "#.##.#"});
  MaskRasterUnrotate(nullptr, unmoved, raster, raster);
  EXPECT_EQ(artOf(raster), (Art{"######", "####..", "#.##.#"}));

  const auto ramp = drawColours({2, 1}, [](MaskPoint p) { return Colour{0, u8(255 * p.x), 9}; });
  auto wide = MaskRasterCreate<Colour>(nullptr, {5, 1});
  MaskRasterResizeRgbQ7(ramp, wide);
  // Column 2 of 5 reads position 2 * 2 / 5 = 0.8. In 128ths that is 102, and 255 * 102 / 128 is
  // 203.
  EXPECT_EQ(wide.at(2, 0), (Colour{0, 203, 9}));
  MaskRasterResizeRgbQ8(ramp, wide);
  // Column 1 reads 0.4, which is 102 in 256ths, and 255 * 102 / 256 is 101.
  EXPECT_EQ(wide.at(1, 0), (Colour{0, 101, 9}));
}

TEST(MaskMeasures, OfASquare) {
  const auto mask = maskOf({9, 8}, {{2, 1, 7, 6}});
  // Rectangles given to maskOf leave out their right and bottom edges, but this box includes its
  // last pixels: 6 and 5 instead of 7 and 6.
  EXPECT_EQ(MaskRasterBoundingBox(mask), (Rect{2, 1, 6, 5}));
  EXPECT_EQ(MaskRasterCentroid(mask, 7), kNowhere);
  EXPECT_EQ(MaskRegionRmsRadius(mask, kFace).extent, 2u);
  EXPECT_EQ(MaskRegionContourSpread(mask, kFace).centre, (MaskPoint{4, 3}));
  auto distances = MaskRasterCreate<i32>(nullptr, mask.size());
  MaskRasterSignedDistance(mask, distances, kFace);
  // Distances are 0 on the outline and negative inside. Reading from one row start to the next
  // gives nine values only because these rows have no padding.
  EXPECT_EQ(std::vector(distances.row(3), distances.row(4)),
            (std::vector{2, 1, 0, -1, -2, -1, 0, 1, 2}));
  // Steps across and down are added: two columns and one row away make 3, and two and two make 4.
  EXPECT_EQ(distances.at(8, 0), 3);
  EXPECT_EQ(distances.at(0, 7), 4);
}

TEST(MaskMeasures, OfColours) {
  const auto colours = drawColours({3, 3}, [](MaskPoint p) {
    return Colour{255, 255, u8(255 - p.x)};
  });
  auto mask = maskOf({"...", ".#.", "..."});
  // Truncation again: even pure white counts as 254, so all nine pixels share one bin.
  EXPECT_EQ(MaskRasterGreyHistogram(colours)[254], 9u);
  EXPECT_EQ(MaskRasterGreyHistogramMasked(colours, mask)[254], 1u);
  auto weights = MaskRasterCreate<std::array<i32, 4>>(nullptr, {3, 3});
  EXPECT_EQ(MaskRasterEdgeWeights(colours, weights), FaceMaskOk);
  EXPECT_EQ(weights.at(1, 2), (std::array{1020, 2040, 1020, 1020}));
  auto sums = MaskRasterCreate<std::array<i32, 3>>(nullptr, {3, 3});
  MaskRasterWindowSad(colours, colours, mask, sums, 1);
  // Neighbours are compared with the centre, whose third channel is 254. Each of three rows adds 1
  // + 0 + 1, which makes 6.
  EXPECT_EQ(sums.at(1, 1), (std::array{0, 0, 6}));
  auto firstChannel = MaskRasterCreate<i32>(nullptr, {3, 3});
  MaskRasterCopyU8ToI32(colours, firstChannel);
  EXPECT_EQ(firstChannel.at(2, 1), 255);
  EXPECT_EQ(MaskRasterToGrey(colours, mask), FaceMaskOk);
  EXPECT_EQ(countOf(mask, 254), 9);
}

TEST(MaskComponents, AreNumberedByTheirFirstPixels) {
  auto mask = maskOf({"########", "#.#.#.#.", "#..#..#.", "#.....#.", "#.#....#"});
  auto wide = MaskRasterCreate<i32>(nullptr, mask.size());
  auto labels = MaskRasterCreate<i32>(nullptr, mask.size());
  MaskRasterCopyU8ToI32(mask, wide);
  const auto components = MaskComponentLabels(nullptr, wide, 0, labels);
  MaskRasterCopyI32ToU8(labels, mask);
  // Corners join pixels, so (6, 3) and (7, 4) are one piece. Full pixels in the first row and
  // first column get no label.
  EXPECT_EQ(artOf(mask), (Art{"........", "..1.1.2.", "...1..2.", "......2.", "..3....2"}));
  ASSERT_EQ(components.size(), 3u);
  EXPECT_EQ(components[0].box, (Rect{2, 1, 4, 2}));
  // The piece has four pixels, but 3 is (7 - 6) * (4 - 1), taken from its box corners.
  EXPECT_EQ(components[1].area, 3);
  EXPECT_EQ(components[1].centre, (MaskPoint{6, 2}));

  Rect box;
  EXPECT_EQ(MaskKeepBestComponent(nullptr, wide, 0, {6, 0, 8, 4}, box), 4);
  EXPECT_EQ(box, (Rect{6, 1, 7, 4}));
  // This copy is made after the other pieces were removed from `wide`, which is why just one is
  // found below.
  auto wider = mappedPlane<i64>(nullptr, std::identity(), wide.view());
  EXPECT_EQ(
      MaskComponentLabels64(nullptr, wider, 0, MaskRasterCreate<i64>(nullptr, mask.size()).view())
          .size(),
      1u);
  EXPECT_EQ(MaskKeepBestComponent64(nullptr, wider, 0, {}, box), 4);
  EXPECT_EQ(wider.at(2, 1), 64);
}

TEST(MaskComponents, GiveUpAt1023Specks) {
  // Every second column is full, so each makes a piece of its own. One piece too many empties the
  // list instead of cutting it short.
  for (const int specks : {1022, 1023}) {
    const auto mask = test::drawPlane<u8>({2 * specks, 2}, [](int x, int) { return x % 2; });
    EXPECT_EQ(std::ssize(Pieces(nullptr, mask).list), specks == 1022 ? specks : 0);
  }
}

}  // namespace
}  // namespace lowlux::facemask
