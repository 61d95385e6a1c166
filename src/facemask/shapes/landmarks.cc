/*
 * Turns landmark sets into what the mask shapes need: a reduced set of 16 points, a disc below the
 * mouth and the three points of an ellipse. The disc and the ellipse are both worked out from the
 * reduced set. Their directions come from the landmarks, eyes to mouth or cheek to cheek, so they
 * tilt with the face.
 */
#include "facemask/shapes/landmarks.h"

#include <cmath>

namespace lowlux::facemask {

MaskPoint centreOfEyes(FaceMaskLandmarkSet p) {
  if (p.size() == kShortSet) {
    using namespace of16;
    return (p[kLeftEyeOuter] + p[kLeftEyeInner] + p[kRightEyeInner] + p[kRightEyeOuter]) / 4;
  }
  using namespace of95;
  return (p[kLeftEyeOuter] + p[kLeftEyeInner] + p[kRightEyeInner] + p[kRightEyeOuter]) / 4;
}

Landmarks16 FaceMaskLandmarks16(std::span<const MaskPoint, kFullSet> points, Size size) {
  using namespace of95;
  // The order has to follow the enumerators of of16, since a pick's position becomes its index
  // there. The nose takes the last slot and is filled separately, before the clamping.
  constexpr std::array<int, kShortSet - 1> kPicks{kLeftEyeOuter,  kLeftBrowOuter,  kLeftBrowInner,
                                                  kLeftEyeInner,  //
                                                  kRightEyeInner, kRightBrowInner, kRightBrowOuter,
                                                  kRightEyeOuter,  //
                                                  kMouth,         kMouth + 3,      kMouth + 6,
                                                  kMouth + 9,  //
                                                  kLeftCheek,     kRightCheek,     kChin};
  Landmarks16 picked;
  std::ranges::transform(kPicks, picked.begin(), [&](int index) { return points[index]; });
  picked[of16::kNose] = midpoint(points[kLeftOfNose], points[kRightOfNose]);
  for (MaskPoint& point : picked) point = clampedInto(point, size);
  return picked;
}

Disc FaceMaskChinDisc(const Landmarks16& points) {
  constexpr int kRadius = 128;
  const MaskPoint* lips = &points[of16::kMouth];
  const MaskPoint mouth = (lips[0] + lips[1] + lips[2] + lips[3]) / 4;
  const MaskPoint down = mouth - centreOfEyes(points);
  return {mouth + scaled(down, kRadius, lengthOf(down) + 1), kRadius};
}

FaceMaskStatus FaceMaskEllipsePoints(const Landmarks16& points, float widen, float lengthen,
                                     ThreePoints& ellipse) {
  using namespace of16;
  const MaskPoint across = points[kRightCheek] - points[kLeftCheek];
  const i32 width = lengthOf(across);
  if (width == 0) return FaceMaskErrBadValue;

  // The centre is the bridge of the nose, moved sideways to midway between the cheeks.
  const MaskPoint bridge = (points[kLeftEyeInner] + points[kRightEyeInner] + points[kNose]) / 3;
  const MaskPoint offset = bridge - midpoint(points[kLeftCheek], points[kRightCheek]);
  // The length of the offset along the line of the cheeks. With cheeks at (0,100) and (100,100)
  // and the bridge at (60,80) it is 10, and the centre becomes (50,80).
  const i64 sideways = (i64{across.x} * offset.x + i64{across.y} * offset.y) / width;
  const MaskPoint centre = bridge - scaled(across, sideways, width);

  const auto sideAt = [&](float factor) {
    return MaskPoint{truncateTo<i32>(std::fma(factor, float(across.x), float(centre.x))),
                     truncateTo<i32>(std::fma(factor, float(across.y), float(centre.y)))};
  };
  // The chin gives only a distance. The direction is `across` turned by a quarter, which points
  // down as long as it runs from the left cheek to the right. With 100 to the chin and a
  // `lengthen` of 0.1, the end lies 110 below the centre.
  const i64 toChin = lengthOf(centre - points[kChin]);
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
