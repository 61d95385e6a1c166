// The layouts of landmark sets, and the shapes that they suggest. Left and right are the picture's,
// for an upright face.
//
//    4 points: the eyes, then the corners of the mouth.
//   16 points: 0-3 the left eye (corners 0 and 3, brow 1 and 2), 4-7 the right one (corners 4 and
//              7), 8-11 the mouth, 12 and 13 the cheeks, 14 the chin, 15 the nose.
//   95 points: 0-18 the contour from left to right, with the chin at 9; eye corners at 39, 45, 51
//              and 57.
#pragma once

#include "facemask/shapes/fills.h"

namespace lowlux::facemask {

inline constexpr std::size_t kFewPoints = 4;
inline constexpr std::size_t kShortSet = 16;
inline constexpr std::size_t kFullSet = 95;

using Landmarks16 = std::array<MaskPoint, kShortSet>;

// Picks the 16 points, and clamps them into a plane of that size.
Landmarks16 FaceMaskLandmarks16(std::span<const MaskPoint, kFullSet> points, Size size);

// A large disc that begins at the mouth and covers chin and neck.
Disc FaceMaskChinDisc(const Landmarks16& points);

// An ellipse as wide as the cheeks and down to the chin, enlarged by those fractions.
// FaceMaskErrBadValue when the cheeks coincide.
FaceMaskStatus FaceMaskEllipsePoints(const Landmarks16& points, float widen, float lengthen,
                                     ThreePoints& ellipse);

}  // namespace lowlux::facemask
