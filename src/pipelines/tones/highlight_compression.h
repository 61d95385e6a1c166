#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "pipelines/traits.h"

namespace lowlux {

// Brings a 12-bit luminance that overshoots white back towards it, in place. Up to four passes,
// each finer than the last, bend a smooth base above a knee and put its detail back unchanged; so
// single samples may still lie outside 0..4095.
void compressHighlights(MemoryManager* memory, Plane<i32> luma, const PipelineTraits& traits);

}  // namespace lowlux
