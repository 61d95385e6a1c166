// Binomial reductions of 8-bit planes whose edges mirror. Widths count samples.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

// [1 2 1] x [1 2 1] at every second sample. Columns of `dst` beyond half of `src` are left alone.
void Reduce2xParallel(ConstPlane<u8> src, Plane<u8> dst);

// The same on a plane of pairs, whose first and last pair repeat instead.
void Reduce2xParallelB(ConstPlane<u8> src, Plane<u8> dst);

// [1 4 6 4 1] x [1 4 6 4 1] at every fourth sample. Beyond a quarter of `src`, columns of `dst`
// repeat their neighbour and rows are left alone.
void Reduce4xParallel(ConstPlane<u8> src, Plane<u8> dst);

// From NV12 or NV21 to a planar image of half the size, the pairs' first members in plane 1. Mode 0
// makes kI444, whose chroma is only smoothed, and left alone under 6 x 6 pixels; any other mode
// makes kI420. kUnsupported for other formats.
[[nodiscard]] Result PyramidReduceStep(MemoryManager* memory, const ImageRecord& src,
                                       ImageRecord dst, int mode);

}  // namespace lowlux::gloaming
