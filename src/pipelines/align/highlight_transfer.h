// Where the merged reference is bright but not clipped, it shows with less noise what the frame
// below it shows. The transfer carries that luma over, at the darker frame's brightness.
#pragma once

#include "base/memory/memory_manager.h"
#include "core/tones/brightness_map.h"
#include "pipelines/traits.h"

namespace lowlux {

// A cubic near the table: four conjugate-gradient steps towards the least-squares one.
BrightnessLut smoothedByCubic(const BrightnessLut& table);

// Moves `target` towards table[source], by a weight that follows the source's local mean and fades
// as the two local means disagree. The planes are aligned and of one size.
void transferHighlights(MemoryManager* memory, ConstPlane<u8> source, Plane<u8> target,
                        const BrightnessLut& table, const PipelineTraits::Transfer& rules);

}  // namespace lowlux
