// A face's outline as a band that ends in a parabola at the chin.
#pragma once

#include "facemask/coordinates.h"

namespace lowlux::facemask {

// Clears the mask and draws the middle two thirds of the parabola that hangs from the rectangle's
// upper corners. Returns that part of the rectangle; its right column is drawn too.
Rect MaskOutlineParabola(const Rect& face, MaskPlaneView mask);

// The same, for the rectangle that the 255 pixels of a face's coverage suggest. The coverage begins
// at `origin` of the mask.
Rect MaskOutlineFromCoverage(ConstMask coverage, MaskPoint origin, MaskPlaneView mask);

}  // namespace lowlux::facemask
