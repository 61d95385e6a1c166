/*
 * Makes an owned copy of a list of faces, which can then be scaled and brought inside a picture.
 * The landmarks of all faces lie one after another in a single buffer, and each face views its own
 * stretch, so a change to the buffer reaches the faces too. Scaling makes its copy first and
 * divides it in place, while normalising works on a copy that already exists.
 */
#include "facemask/face/face_list.h"

#include <numbers>

#include "facemask/shapes/landmarks.h"

namespace lowlux::facemask {
namespace {

// From the left eye to the right one; (0, 0) for an unknown layout.
MaskPoint eyeLine(FaceMaskLandmarkSet p) {
  switch (p.size()) {
    case kFewPoints:
      return p[of4::kRightEye] - p[of4::kLeftEye];
    case kShortSet:
      return midpoint(p[of16::kRightEyeInner], p[of16::kRightEyeOuter]) -
             midpoint(p[of16::kLeftEyeOuter], p[of16::kLeftEyeInner]);
    case kFullSet:
      return midpoint(p[of95::kRightEyeInner], p[of95::kRightEyeOuter]) -
             midpoint(p[of95::kLeftEyeOuter], p[of95::kLeftEyeInner]);
    default:
      return {};
  }
}

// Anticlockwise as the picture is seen, 0..360.
int degreesOf(MaskPoint line) {
  const int rise = -line.y;
  if (line.x == 0) return rise > 0 ? 90 : 270;
  if (rise == 0) return line.x > 0 ? 0 : 180;
  const float slope = static_cast<float>(rise) / static_cast<float>(line.x);
  const int degrees = truncateTo<int>(MaskAtanF(slope) * 180.0f / std::numbers::pi);
  // The arctangent covers only half a turn, so the other directions are shifted. An eye line of
  // (-10, -5) has a rise of 5 and a slope of -0.5, and its -26 degrees become 154.
  return degrees + (line.x < 0 ? 180 : rise < 0 ? 360 : 0);
}

}  // namespace

FaceMaskStatus FaceMaskFaceListCopy(MemoryManager* memory, const FaceMaskFaceList& source,
                                    FaceListCopy& copy) {
  copy = {};
  const std::size_t count = source.rects.size();
  if (count == 0) return FaceMaskErrEmptyList;
  for (const std::size_t given : {source.angles.size(), source.landmarks.size()}) {
    if (given != 0 && given != count) return FaceMaskErrBadValue;
  }
  std::size_t pointCount = 0;
  // The points are counted beforehand so that one buffer holds them all and the views handed out
  // below stay valid.
  for (const FaceMaskLandmarkSet set : source.landmarks) pointCount += set.size();
  copy = {{memory, count}, {memory, pointCount}};

  MaskPoint* room = copy.points.data();
  for (std::size_t i = 0; i < count; ++i) {
    const auto [left, top, right, bottom] = source.rects[i];
    const auto points = source.landmarks.empty() ? FaceMaskLandmarkSet() : source.landmarks[i];
    copy.faces[i] = {.rect = {left, top, right, bottom},
                     .angle = source.angles.empty() ? 0 : source.angles[i],
                     .points = {room, points.size()}};
    room = std::ranges::copy(points, room).out;
  }
  return FaceMaskOk;
}

FaceMaskStatus FaceMaskFaceListScale(MemoryManager* memory, const FaceMaskFaceList& source,
                                     Point<float> divisor, FaceListCopy& copy) {
  // The negated form also refuses a NaN, which fails either comparison.
  if (!(divisor.x > 0 && divisor.y > 0)) return FaceMaskErrBadValue;
  const FaceMaskStatus status = FaceMaskFaceListCopy(memory, source, copy);
  if (status != FaceMaskOk) return status == FaceMaskErrEmptyList ? FaceMaskOk : status;
  const auto divided = [](i32 value, float by) {
    // Multiplies by the reciprocal in 1024ths, truncated: 300 by 3 becomes 300 * 341 >> 10 = 99.
    // The 64-bit product cannot overflow before the clamp.
    return clampTo<i32>(i64{value} * truncateTo<i32>(1024 / by) >> 10);
  };
  for (ListedFace& face : copy.faces) {
    face.rect = {divided(face.rect.left, divisor.x), divided(face.rect.top, divisor.y),
                 divided(face.rect.right, divisor.x), divided(face.rect.bottom, divisor.y)};
  }
  for (MaskPoint& p : copy.points) p = {divided(p.x, divisor.x), divided(p.y, divisor.y)};
  return FaceMaskOk;
}

void FaceMaskFaceListNormalise(FaceListCopy& list, Size picture) {
  for (MaskPoint& point : list.points) point = clampedInto(point, picture);
  for (ListedFace& face : list.faces) {
    face.rect = cornersClampedInto(face.rect, picture);
    // The angle is derived from points that are already clamped, so the two agree; a face without
    // points keeps the angle it came with.
    if (!face.points.empty()) face.angle = degreesOf(eyeLine(face.points));
  }
}

}  // namespace lowlux::facemask
