#pragma once

#include "base/plane.h"
#include "kernels/colour.h"

namespace lowlux {

// Raises or lowers the HSL saturation of an 8-bit colour by `amount` percent and keeps its
// lightness; -100 gives grey. The channels are truncated, not clamped.
Rgb adjustSaturation(Rgb colour, int amount);

// Adjusts every pixel of three planes of one size, not empty, whose R, G and B all lie in 0..254.
// Returns the mean RGB level that the picture had before.
int applySaturation(Plane<u8> y, Plane<u8> u, Plane<u8> v, int amount);

}  // namespace lowlux
