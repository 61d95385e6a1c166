// A fingerprint of a point's surroundings that survives noise and changes of brightness.
#pragma once

#include <array>

#include "base/plane.h"

namespace lowlux {

// 256 comparisons between two 7 x 7 boxes near the point; the first is bit 0 of byte 0.
using PatchDescriptor = std::array<u8, 32>;

// Looks up to 16 pixels from (x, y). Edges repeat.
PatchDescriptor computePatchDescriptor(ConstPlane<u8> plane, int x, int y);

// The number of comparisons that came out differently.
int hammingDistance256(const PatchDescriptor& a, const PatchDescriptor& b);

}  // namespace lowlux
