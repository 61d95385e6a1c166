// The steps of the guided filter that look beyond one pixel. Edges repeat.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::gloaming {

// The mean of a square of 2 x radius + 1, into another plane of the same size.
// Also: GuidedFilterBoxMeanU8, GuidedFilterBoxMeanU16, GuidedFilterBoxMeanF32.
void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<u8> src, Plane<float> dst, int radius);
void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<u16> src, Plane<float> dst, int radius);
void GuidedFilterBoxMean(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst,
                         int radius);

// Bilinear, between planes whose outer edges coincide; bytes with weights in 128ths.
// Also: GuidedFilterDownsampleTable, GuidedFilterUpsampleTable.
void GuidedFilterDownsample(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);
void GuidedFilterUpsample(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst);

}  // namespace lowlux::gloaming
