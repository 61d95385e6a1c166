#include "facemask/shapes/landmarks.h"

#include <cmath>

namespace lowlux::facemask {

Landmarks16 FaceMaskLandmarks16(std::span<const MaskPoint, kFullSet> points, Size size) {
  constexpr std::array kPicks{39, 19, 24, 45, 51, 29, 34, 57, 75, 78, 81, 84, 3, 15, 9};
  Landmarks16 picked;
  std::ranges::transform(kPicks, picked.begin(), [&](int index) { return points[index]; });
  picked.back() = midpoint(points[67], points[70]);
  for (MaskPoint& point : picked) point = clampedInto(point, size);
  return picked;
}

Disc FaceMaskChinDisc(const Landmarks16& points) {
  constexpr int kRadius = 128;
  const MaskPoint eyes = (points[0] + points[3] + points[4] + points[7]) / 4;
  const MaskPoint mouth = (points[8] + points[9] + points[10] + points[11]) / 4;
  const MaskPoint down = mouth - eyes;
  return {mouth + scaled(down, kRadius, lengthOf(down) + 1), kRadius};
}

FaceMaskStatus FaceMaskEllipsePoints(const Landmarks16& points, float widen, float lengthen,
                                     ThreePoints& ellipse) {
  const MaskPoint across = points[13] - points[12];
  const i32 width = lengthOf(across);
  if (width == 0) return FaceMaskErrBadValue;

  // The centre is the bridge of the nose, moved sideways to midway between the cheeks.
  const MaskPoint bridge = (points[3] + points[4] + points[15]) / 3;
  const MaskPoint offset = bridge - midpoint(points[12], points[13]);
  const i64 sideways = (i64{across.x} * offset.x + i64{across.y} * offset.y) / width;
  const MaskPoint centre = bridge - scaled(across, sideways, width);

  const auto sideAt = [&](float factor) {
    return MaskPoint{truncateTo<i32>(std::fma(factor, float(across.x), float(centre.x))),
                     truncateTo<i32>(std::fma(factor, float(across.y), float(centre.y)))};
  };
  const i64 toChin = lengthOf(centre - points[14]);
  const auto downFrom = [&](i32 start, i32 direction) {
    return truncateTo<i32>(float(start) +
                           float(direction * toChin) * (1 + lengthen) / float(width));
  };
  const float half = 0.5f * (1 + widen);
  ellipse = {
      sideAt(half), {downFrom(centre.x, -across.y), downFrom(centre.y, across.x)}, sideAt(-half)};
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
