// The layouts of landmark sets, and the shapes that they suggest. Left and right are the picture's,
// for an upright face.
#pragma once

#include "facemask/shapes/fills.h"

namespace lowlux::facemask {

inline constexpr std::size_t kFewPoints = 4;
inline constexpr std::size_t kShortSet = 16;
inline constexpr std::size_t kFullSet = 95;

// Where the points lie in a set of each size, as in points[of16::kChin].
namespace of4 {
enum { kLeftEye, kRightEye, kLeftOfMouth, kRightOfMouth };
}

namespace of16 {
// An eye has its two corners, with the ends of its brow between them.
enum {
  kLeftEyeOuter,
  kLeftBrowOuter,
  kLeftBrowInner,
  kLeftEyeInner,
  kRightEyeInner,
  kRightBrowInner,
  kRightBrowOuter,
  kRightEyeOuter,
  kMouth,  // the first of four
  kLeftCheek = 12,
  kRightCheek,
  kChin,
  kNose,
};
}  // namespace of16

namespace of95 {
// The contour runs from temple to temple.
enum {
  kLeftTemple = 0,
  kLeftCheek = 3,
  kChin = 9,
  kRightCheek = 15,
  kRightTemple = 18,
  kLeftBrowOuter = 19,
  kLeftBrowMiddle = 21,
  kLeftBrowInner = 24,
  kRightBrowInner = 29,
  kRightBrowOuter = 34,
  kLeftEyeOuter = 39,
  kLeftEyeInner = 45,
  kRightEyeInner = 51,
  kRightEyeOuter = 57,
  kLeftOfNose = 67,
  kRightOfNose = 70,
  kMouth = 75,  // the first of its outline
};
}  // namespace of95

using Landmarks16 = std::array<MaskPoint, kShortSet>;

// The mean of the eyes' four corners, in a set of 16 or 95 points.
MaskPoint centreOfEyes(FaceMaskLandmarkSet points);

// Picks the 16 points, and clamps them into a plane of that size.
Landmarks16 FaceMaskLandmarks16(std::span<const MaskPoint, kFullSet> points, Size size);

// A large disc that begins at the mouth and covers chin and neck.
Disc FaceMaskChinDisc(const Landmarks16& points);

// An ellipse as wide as the cheeks and down to the chin, enlarged by those fractions.
// FaceMaskErrBadValue when the cheeks coincide.
FaceMaskStatus FaceMaskEllipsePoints(const Landmarks16& points, float widen, float lengthen,
                                     ThreePoints& ellipse);

}  // namespace lowlux::facemask
