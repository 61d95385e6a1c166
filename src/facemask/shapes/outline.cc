/*
 * Finds a face's rectangle in a coverage mask and draws the outline in it. The search moves the
 * columns in from the sides, looks for the first well covered row between them, and narrows the
 * columns to the solid middle. Clamps keep each result within fixed fractions of the coverage's
 * size, even where the search finds nothing. Shares and the curve are in fixed point, with kOne
 * for 1.
 */
#include "facemask/shapes/outline.h"

#include "base/plane_ops.h"
#include "facemask/raster/measures.h"

namespace lowlux::facemask {
namespace {

constexpr i64 kOne = 65536;
constexpr i64 kMostlyBare = 52427;   // 0.8
constexpr i64 kWellCovered = 58982;  // 0.9

// The quotient is rounded down before it is multiplied, so shares can come out slightly low: 9 of
// 9 pixels give 9 * 7281 = 65529.
i64 shareOf(i64 pixels, const Rect& rect) {
  return pixels * (kOne / std::max<i64>(rect.size().area(), 1));
}

// From both sides inward, the first columns that are not mostly bare; both included.
Range coveredColumns(ConstMask coverage) {
  const int width = coverage.width;
  const auto isBare = [&](int x) {
    const Rect strip{x - 1, 0, x + 2, coverage.height};
    return shareOf(strip.size().area() - facePixelsIn(coverage, strip), strip) > kMostlyBare;
  };
  int left = 1;
  while (left < width / 4 && isBare(left)) ++left;
  int right = width - 2;
  while (right > 3 * width / 4 && isBare(right)) --right;
  // At a width of 240 the left column ends up in 30 to 40 and the right one in 200 to 210.
  return {std::clamp(left, width / 8, width / 6), std::clamp(right, 5 * width / 6, 7 * width / 8)};
}

int firstCoveredRow(ConstMask coverage, Range columns) {
  int y = 1;
  for (; y < coverage.height / 2; ++y) {
    const Rect strip{columns.begin, y - 1, columns.end + 1, y + 2};
    if (shareOf(facePixelsIn(coverage, strip), strip) > kWellCovered) break;
  }
  return std::clamp(y, 3 * coverage.height / 10, coverage.height / 2);
}

// Narrows the columns to the unbroken cover around the middle, but keeps them wide and central.
Range refinedColumns(ConstMask coverage, Range columns) {
  const int width = coverage.width;
  const auto isSolid = [&](int x) {
    return facePixelsIn(coverage, squareAround({x, coverage.height / 2}, 1)) == 9;
  };
  Range solid{width / 2, width / 2};
  while (solid.begin > columns.begin && isSolid(solid.begin)) --solid.begin;
  while (solid.end < columns.end && isSolid(solid.end)) ++solid.end;
  // For a width of 320 and solid columns from 120 to 180, the span grows from 60 to 192 and the
  // centre stays at 150, so the result is 54 to 246.
  const int span = std::max(solid.size(), 3 * width / 5);
  const int centre = std::clamp((solid.begin + solid.end) / 2, 15 * width / 32, 17 * width / 32);
  return {centre - span / 2, centre - span / 2 + span};
}

}  // namespace

Rect MaskOutlineParabola(const Rect& face, MaskPlaneView mask) {
  fillPlane(mask, 0);
  const Rect box{face.left + face.width() / 6, face.top, face.right - face.width() / 6,
                 face.bottom};
  const int centre = (face.left + face.right) >> 1;
  if (centre == face.left) return box;
  // Chosen so that the curve is as high as the face at its left edge. A face 120 wide and 100 high
  // gets 6553600 / 3600 = 1820; at 40 columns from the centre the curve is then 1820 * 1600 /
  // 65536, about 44 rows above the bottom.
  const i64 curvature =
      truncateTo<i64>(float(kOne * face.height()) / float(square(face.left - centre)));
  forEachPixel(clippedTo({box.left, box.top, box.right + 1, box.bottom}, mask.size()),
               [&](MaskPoint p) {
                 if (p.y < face.top + face.height() / 5 ||
                     (face.bottom - p.y) * kOne >= curvature * square(p.x - centre)) {
                   at(mask, p) = kFace;
                 }
               });
  return box;
}

Rect MaskOutlineFromCoverage(ConstMask coverage, MaskPoint origin, MaskPlaneView mask) {
  const Range rough = coveredColumns(coverage);
  const Range columns = refinedColumns(coverage, rough);
  return MaskOutlineParabola({origin.x + columns.begin, origin.y + firstCoveredRow(coverage, rough),
                              origin.x + columns.end, origin.y + 9 * coverage.height / 10},
                             mask);
}

}  // namespace lowlux::facemask
