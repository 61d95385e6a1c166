/*
 * Works out which part of the picture to cut out for a face and how much to shrink it. placeCrop
 * drives the rest: it widens the face by margins that depend on its angle, derives the scale from
 * the widened region, and stores both in a CropPlacement. That placement then converts rectangles
 * and points from the picture to the crop. Angles are in degrees, with the chin at the bottom for
 * 0 and at the right for 90.
 */
#include "facemask/face/face_region.h"

#include <cmath>
#include <numbers>

#include "facemask/raster/geometry.h"

namespace lowlux::facemask {
namespace {

bool isUprightOrUpsideDown(int angle) {
  return within(angle, 0, 45) || within(angle, 135, 225) || angle >= 315;
}

// 360 stands beside 0 so that 350 degrees is 10 away from upright. The comparison is strict: with
// a tolerance of 15, a face 15 degrees off is a leaning one.
bool isNearAxis(int angle, int tolerance) {
  return std::ranges::any_of(std::array{0, 90, 180, 270, 360},
                             [=](i64 axis) { return std::abs(angle - axis) < tolerance; });
}

// What is added to each edge of the face.
Rect marginsOnAxis(Size face, int angle) {
  const bool standing = isUprightOrUpsideDown(angle);
  const int neck = standing ? face.height : face.width;
  const int hair = truncateTo<int>(0.6 * neck);
  const int side = truncateTo<int>(0.25 * (standing ? face.width : face.height));
  // Tested before `standing`, which is true here as well: upside down, the neck margin belongs at
  // the top. An upright face of 100 by 100 gets 60 above, 25 on either side and 100 below.
  if (within(angle, 135, 225)) return {-side, -neck, side, hair};
  if (standing) return {-side, -hair, side, neck};
  if (within(angle, 46, 134)) return {-hair, -side, neck, side};
  return {-neck, -side, hair, side};
}

// The length of the face's axis inside its rectangle.
float axisLength(Size face, int angle) {
  constexpr double kPi = std::numbers::pi;
  const auto width = static_cast<float>(face.width);
  const auto height = static_cast<float>(face.height);
  if (angle == 0 || angle == 180) return height;
  if (angle == 90 || angle == 270) return width;
  const float theta = radiansOf(angle);
  const float corner = MaskAtanF(width / height);
  // Beyond the angle of the corner the axis leaves through the left or right edge, so the width
  // limits it. A face of 100 by 100 at 60 degrees gives 100 / 0.865, about 115.
  const bool leavesAtSides = (corner < theta && theta < kPi - corner) ||
                             (kPi + corner < theta && theta < 2 * kPi - corner);
  return leavesAtSides ? width / std::abs(MaskSinF(theta)) : height / std::abs(MaskCosF(theta));
}

Rect marginsAlongFace(Size face, int angle) {
  constexpr double kHair = -1.0 / 3;
  const float length = axisLength(face, angle);
  const float sine = MaskSinF(radiansOf(angle));
  const float cosine = MaskCosF(radiansOf(angle));
  // Hair takes a third of the axis length against the chin's direction, neck the whole length
  // along it. The face of 100 by 100 at 60 degrees has its hair at (-33, -19).
  const MaskPoint hair{truncateTo<i32>(length * kHair * sine),
                       truncateTo<i32>(length * kHair * cosine)};
  const MaskPoint neck{truncateTo<i32>(length * sine), truncateTo<i32>(length * cosine)};
  return widened(boxAt(hair), neck);
}

float divided(int value, float scale) { return static_cast<float>(value) / scale; }

}  // namespace

Rect FaceMaskRegionFromRect(const Rect& face, int angle, Size picture, int tolerance) {
  const Rect margins = isNearAxis(angle, tolerance) ? marginsOnAxis(face.size(), angle)
                                                    : marginsAlongFace(face.size(), angle);
  // Added in 64 bits, so that corners near the limits of int cannot overflow before they are
  // clamped.
  return {clampIndex(i64{face.left} + margins.left, picture.width),
          clampIndex(i64{face.top} + margins.top, picture.height),
          clampIndex(i64{face.right} + margins.right, picture.width),
          clampIndex(i64{face.bottom} + margins.bottom, picture.height)};
}

float FaceMaskScaleForFace(const Rect& region, int size, int angle, int weight, float minimum) {
  constexpr int kLargeFace = 300;
  constexpr double kUsualFace = 65;
  constexpr double kSmallestFace = 45;
  constexpr float kCropPixels = 20000;
  // A division of integers, so this rule moves in whole steps: size 650 gives 2, where the fine
  // rule gives 10. A weight of 20 blends them to 8.4.
  const auto coarse = static_cast<float>(std::max(size / kLargeFace, 1));
  const auto fine = static_cast<float>(size / kUsualFace);
  const float byFace = (coarse * float(weight) + fine * float(100 - weight)) / 100;
  const Size extent =
      within(angle, 20, 340) ? MaskRotatedBoxSize(region.size(), angle) : region.size();
  const float byArea = MaskSqrtF(static_cast<float>(extent.area()) / kCropPixels);
  const auto largest = static_cast<float>(size / kSmallestFace);
  // The cap wins over the minimum: a face of 90 pixels allows at most 90 / 45 = 2, even if the
  // minimum is 3. The floor of 1 wins over both, so a crop is never enlarged.
  return std::max(1.0f, std::min(largest, std::max({minimum, byArea, byFace})));
}

FaceMaskStatus FaceMaskRectToCrop(const Rect& rect, Size crop, MaskPoint origin, float scale,
                                  Rect& out) {
  // Written this way round, the test refuses NaN too.
  if (!(scale > 0)) return FaceMaskErrNull;
  out = clampedInto(CropPlacement{boxAt(origin), scale}.toCrop(rect), crop);
  return FaceMaskOk;
}

Rect CropPlacement::toCrop(const Rect& rect) const {
  const auto reduced = [this](int offset) { return truncateTo<int>(divided(offset, scale)); };
  return {reduced(rect.left - region.left), reduced(rect.top - region.top),
          reduced(rect.right - region.left), reduced(rect.bottom - region.top)};
}

MaskPoint CropPlacement::toCrop(MaskPoint point, Size crop) const {
  return clampedInto(MaskPoint{nearest(divided(point.x - region.left, scale)),
                               nearest(divided(point.y - region.top, scale))},
                     crop);
}

Rect CropPlacement::regionIn(float ratio) const {
  return {nearest(divided(region.left, ratio)), nearest(divided(region.top, ratio)),
          nearest(divided(region.right, ratio)), nearest(divided(region.bottom, ratio))};
}

FaceMaskStatus placeCrop(const Rect& face, int angle, Size picture, const CropRules& rules,
                         CropPlacement& placement) {
  if (face.empty()) return FaceMaskErrEmptyRegion;
  const int size = isUprightOrUpsideDown(angle) ? face.width() : face.height();
  const Rect region = FaceMaskRegionFromRect(face, angle, picture, rules.tolerance);
  placement = {region,
               FaceMaskScaleForFace(region, size, angle, rules.scaleWeight, rules.minimumScale)};
  // A region cut short by the picture's edge can vanish in the crop, as 5 pixels at scale 10 do.
  // `placement` has already been written by then.
  return placement.toCrop(region).empty() ? FaceMaskErrEmptyRegion : FaceMaskOk;
}

}  // namespace lowlux::facemask
