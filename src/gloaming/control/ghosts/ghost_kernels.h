// The steps from two planes to window sums of their difference. All are exact, and repeat the edges
// unless they say otherwise. Planes are at least 3 samples wide and high.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

// Keeps every window sum inside the level tables.
inline constexpr u8 kLargestDifference = 40;

void AbsDiffClampParallel8(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> dst);

// `dst` may be `src` in both.
void Max5x5Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);
// The first and the last column copy their neighbours.
void Max3x3PlaneParallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

// sums(x, y) covers the 6 x 6 samples from (2x - 2, 2y - 2) on; it is at most half as large.
void BoxSum6x6Down2Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums);
void BoxSum3x3Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums);

}  // namespace lowlux::gloaming
