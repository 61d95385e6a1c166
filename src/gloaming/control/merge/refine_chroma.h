// Smooths interleaved chroma inside a region, with seven taps across and then seven down. A tap
// weighs less the more it differs from the centre: exp(-(difference / sigma)^2), in 8-bit units.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// Writes `dst`, which may be `src`, only where `region` is not 0, and nowhere when sigma is 0.
// kInvalidArgument unless there are 1, 2, 4, 8 or 16 samples to one of `region`, in each direction.
[[nodiscard]] Result RefineChroma8(MemoryManager* memory, ConstPlane<u8> src, ConstPlane<u8> region,
                                   Plane<u8> dst, int channels, float sigma);
[[nodiscard]] Result RefineChroma10(MemoryManager* memory, ConstPlane<u16> src,
                                    ConstPlane<u8> region, Plane<u16> dst, int channels,
                                    float sigma);

}  // namespace lowlux::gloaming
