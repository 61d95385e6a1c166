#pragma once

#include <span>

#include "core/fusion/pyramid_fusion.h"
#include "pipelines/traits.h"

namespace lowlux {

// Fuses one 12-bit chroma channel of all frames into bytes. The colours are those of the plain
// weighted mean, which has seams; the edges are those of the pyramid blend, whose colours bleed.
OwnedPlane<u8> fuseChromaChannel(MemoryManager* memory, std::span<const ConstPlane<i16>> frames,
                                 const Pyramids<i16>& weights, const PipelineTraits& traits);

// From 12 bits to 8, rounding up at random so that smooth colours do not band; on average the
// result lies about half a level high. Every call draws the same noise. Samples may be out of
// range.
OwnedPlane<u8> ditherChroma(MemoryManager* memory, ConstPlane<i16> chroma,
                            const PipelineTraits& traits);

}  // namespace lowlux
