#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

// Multiplies `lumaQ8` by 1 + gain where its surroundings are black, falling linearly to 1 where
// they reach level 96. The factor does not spread across the luma's edges.
void applyShadowGain(MemoryManager* memory, Plane<i32> lumaQ8, double gain);

}  // namespace lowlux
