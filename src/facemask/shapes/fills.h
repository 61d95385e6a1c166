// Filled discs, ellipses and polygons. Everything is clipped to the mask.
#pragma once

#include "base/memory/memory_manager.h"
#include "facemask/coordinates.h"

namespace lowlux::facemask {

// The first and the last point end one axis, the middle one ends the other. A half shape is the
// part on the middle point's side, without the line through that point parallel to the chord.
using ThreePoints = std::array<MaskPoint, 3>;

void MaskFillDisc(MaskPlaneView mask, const Disc& disc, u8 value);
// An ellipse with an axis of length 0 is not drawn.
void MaskFillEllipse(MaskPlaneView mask, const ThreePoints& points, u8 value);
void MaskFillHalfDisc(MaskPlaneView mask, const ThreePoints& points, u8 value);
void MaskFillHalfEllipse(MaskPlaneView mask, const ThreePoints& points, u8 value);

// The value falls to 0 at one radius from `peak`, or from the farther of two peaks.
void MaskFillDiscGraded(MaskPlaneView mask, const Disc& disc, MaskPoint peak, u8 value);
void MaskFillDiscGraded2(MaskPlaneView mask, const Disc& disc, MaskPoint peak, MaskPoint otherPeak,
                         u8 value);

// The value falls from the centre to 40 % at the end of the longer axis. They return a rectangle
// around the centre and all that was drawn.
Rect MaskFillHalfDiscGraded(MaskPlaneView mask, const ThreePoints& points, u8 value);
Rect MaskFillHalfEllipseGraded(MaskPlaneView mask, const ThreePoints& points, u8 value);

// By the even-odd rule, inside `clip`. The polygon's top and right edges are left out.
void MaskFillPolygon(MemoryManager* memory, MaskPlaneView mask, const Rect& clip,
                     std::span<const MaskPoint> points, u8 value);

}  // namespace lowlux::facemask
