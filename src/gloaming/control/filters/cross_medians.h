// Medians over crosses. A plane of two channels is two samples wide for each pixel, and each
// channel meets only itself. With an empty `dst`, or with `src` as `dst`, the result replaces
// `src`.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// Five points in a window of 3 x 3; the edges are mirrored.
void CrossMedian3Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst, int channels);
void CrossMedian3Parallel10(MemoryManager* memory, Plane<u16> src, Plane<u16> dst, int channels);

// Nine points in a window of 5 x 5; the edges are repeated.
void CrossMedian5Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst, int channels);
void CrossMedian5Parallel10(MemoryManager* memory, Plane<u16> src, Plane<u16> dst, int channels);

// Thirteen points in a window of 7 x 7. Three edges are mirrored; the bottom takes rows from above.
void CrossMedian7Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst);

// Nine points: the centre, and those two and three away. Three edges are mirrored; rows missing at
// the bottom are mirrored about the centre. Unlike the others it gives kOutOfMemory for an empty
// `dst`.
Result SparseCrossMedian7Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst);

}  // namespace lowlux::gloaming
