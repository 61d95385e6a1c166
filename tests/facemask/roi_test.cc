/*
 * Checks operations on planes that carry a region of interest along with their pixels. A table
 * runs each edit in place and compares both the pixels and the region it leaves, since an
 * operation may shrink, widen or clear the region. The labelling test then contrasts joining over
 * corners with joining over edges.
 */
#include <functional>

#include "facemask/roi/labelling.h"
#include "facemask/roi/painting.h"
#include "facemask/scenes.h"
#include "support/test_memory.h"

namespace lowlux::facemask {
namespace {

OwnedRoiPlane planeOf(const Art& art, const Rect& roi) {
  MaskRaster<> pixels = maskOf(art);
  // Braced values are evaluated left to right, so the view is taken before `pixels` is moved from.
  // The owner travels with the view and keeps its memory alive.
  return {{pixels.view(), roi}, std::move(pixels)};
}

TEST(RoiPlane, OperationsGiveThesePixelsAndRegions) {
  using P = MaskRoiPlane&;
  // The region `part` covers columns 1 to 3 and that of `other` columns 2 to 4. In "subtract" just
  // the first plane's region counts: column 1 becomes 5 - 3 = 2, and column 3 stops at 0 because 5
  // - 9 would be negative. "max" leaves the union of both regions and "min" their overlap.
  const Art row{"155551"};
  const Rect part{1, 0, 4, 1};
  const OwnedRoiPlane other = planeOf({"333939"}, {2, 0, 5, 1});
  const Art block{"5555", "5515", "5555", "5559"};
  const Rect all{0, 0, 4, 4};
  const Art maze{"1111", "1..1", "1.1.", "11.."};
  // Working space for the span fill, which gets it from the caller in place of a memory source.
  i64 stack[30];
  const struct {
    const char* name;
    std::function<void(P)> edit;
    Art before;
    Rect roi;
    Art after;
    Rect roiAfter;
  } cases[] = {
      {"subtract", [&](P p) { MaskRoiPlaneSubtract(p, other, p); }, row, part, {"122.51"}, part},
      {"max", [&](P p) { MaskRoiPlaneMaxMerge(p, other, p); }, row, part, {"155951"}, {1, 0, 5, 1}},
      {"max of nothing",
       [&](P p) { MaskRoiPlaneMaxMerge(other, p, p); },
       row,
       {},
       {"333939"},
       other.roi},
      {"min", [&](P p) { MaskRoiPlaneMinMerge(p, other, p); }, row, part, {"153551"}, {2, 0, 4, 1}},
      {"min with nothing",
       [&](P p) { MaskRoiPlaneMinMerge(p, planeOf(row, {}), p); },
       row,
       part,
       {"......"},
       part},
      {"replace",
       [](P p) {
         // Inside the region each 5 becomes 5 + 2 = 7. The 5 in column 4 lies outside and stays.
         MaskRoiPlaneReplace(p, {5}, {2, [](u8 a, int b) { return a + b; }});
       },
       row,
       part,
       {"177751"},
       part},
      {"shift",
       [](P p) {
         // All pixels move, also those outside the region, and the region is left empty.
         MaskRoiPlaneShift(nullptr, p, {2, 0});
       },
       row,
       part,
       {"..1555"},
       {}},
      {"max filter",
       [](P p) { MaskRoiPlaneMaxFilter(nullptr, p, p, 2); },
       block,
       all,
       {"5555", "5555", "5595", "5559"},
       all},
      {"min filter",
       [](P p) { MaskRoiPlaneMinFilter(nullptr, p, p, 3); },
       block,
       all,
       {"5555", "5115", "5115", "5559"},
       all},
      {"erode",
       [](P p) { MaskRoiPlaneErodeCross(nullptr, p, p, 1); },
       block,
       all,
       {"....", ".11.", ".51.", "...."},
       all},
      {"erode all border", [](P p) { MaskRoiPlaneErodeCross(nullptr, p, p, 2); }, block, all, block,
       all},
      {"close",
       [](P p) { MaskRoiPlaneCloseCross(nullptr, p, 1); },
       block,
       all,
       {"5555", "5555", "5555", "5559"},
       all},
      {"line",
       [](P p) {
         // The line runs over three rows and two columns, so one column takes two pixels. Both end
         // points are painted.
         MaskRoiDrawLine(p, {3, 3}, {1, 0}, {7});
       },
       Art(4, "...."),
       all,
       {".7..", ".7..", "..7.", "...7"},
       all},
      {"hull",
       [](P p) { MaskRoiPlaneHullOutline(p, {1}, {1}); },
       {"...1", "....", "..1.", "1..1"},
       all,
       {"...1", "...1", ".111", "1111"},
       all},
      {"flood",
       [](P p) {
         // This fill spreads over edges only. It takes three pixels and stops before (3, 2), which
         // touches them at a corner. The region shrinks to what was filled.
         MaskRoiPlaneFloodFill(nullptr, p, {1, 1}, {0}, {7});
       },
       maze,
       all,
       {"1111", "1771", "171.", "11.."},
       {1, 1, 3, 3}},
      {"flood a row",
       [](P p) { MaskRoiPlaneFloodFill(nullptr, p, {}, {1}, {7}); },
       {"111111"},
       {0, 0, 6, 1},
       {"777777"},
       {0, 0, 6, 1}},
      {"flood without memory",
       [](P p) {
         // With its memory refused, the fill must leave pixels and region as they were.
         test::TestMemory none(0);
         MaskRoiPlaneFloodFill(&none, p, {}, {1}, {7});
       },
       maze, all, maze, all},
      {"spans",
       [&](P p) {
         // Unlike the fill above, this one passes corners: from (2, 1) it reaches (3, 2) and then
         // the bottom row.
         MaskRoiPlaneSpanFill(p, {1, 1}, 0, 7, stack);
       },
       maze,
       all,
       {"1111", "1771", "1717", "1177"},
       {1, 1, 4, 4}},
  };
  for (const auto& [name, edit, before, roi, after, roiAfter] : cases) {
    // A new plane for each case keeps earlier edits out of it.
    OwnedRoiPlane plane = planeOf(before, roi);
    edit(plane);
    EXPECT_EQ(artOf(plane), after) << name;
    EXPECT_EQ(plane.roi, roiAfter) << name;
  }
  OwnedRoiPlane larger = MaskRoiPlaneCreate(nullptr, {13, 5});
  EXPECT_EQ(larger.pitch, 16);
  // The planes are 6 by 1 and 13 by 5. Sizes must match; nothing is clipped to fit.
  EXPECT_EQ(MaskRoiPlaneCopy(other, larger), FaceMaskErrPlaneSize);
  EXPECT_EQ(MaskRoiPlaneErodeCross(nullptr, larger, other, 1), FaceMaskErrPlaneSize);
}

TEST(RoiPlane, LabelsOverCornersOrOnlyOverEdges) {
  const OwnedRoiPlane plane = planeOf({"......", "..#.#.", "..###.", ".....#"}, {1, 0, 6, 4});
  Buffer<MaskLabelBox> boxes;
  // The label plane is 5 by 4, the size of the region and not of the whole plane, yet the box
  // comes back in the plane's coordinates.
  ASSERT_EQ(
      MaskRoiPlaneLabel(nullptr, plane, 0, MaskRasterCreate<i32>(nullptr, {5, 4}).view(), boxes),
      FaceMaskOk);
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_EQ(boxes[0].box, (Rect{2, 1, 5, 3}));
  EXPECT_EQ(boxes[0].count, 6u);

  MaskLabelEntry table[3];
  OwnedPlane<i16> labels(nullptr, plane.size());
  MaskPlaneLabel16(plane, {kFace}, labels, table);
  EXPECT_EQ(labels.at(4, 1), 2);
  EXPECT_EQ(table[1].code, 0);
  // Without corners (5, 3) no longer belongs to the piece, which leaves five of the six pixels.
  EXPECT_EQ(table[1].count, 5);
  EXPECT_EQ(table[2].code, 2 | MaskLabelEntry::kTouchesBorder);

  std::vector<u64> parents{0, 1, 2, 2, 1};
  // Node 3 leads to root 2 and node 4 to root 1. The smaller root wins and is returned, and node 3
  // is then linked straight to it.
  EXPECT_EQ(MaskUnionFindJoin(parents, 3, 4), 1u);
  EXPECT_EQ(parents, (std::vector<u64>{0, 1, 1, 1, 1}));
}

}  // namespace
}  // namespace lowlux::facemask
