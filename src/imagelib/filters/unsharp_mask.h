#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::wicken {

// Adds to each sample its difference from the mean of the square of 2 * radius + 1 around it, with
// the plane's edge repeated outward. `amount` is 0 to 200; 100 adds twice the difference.
// Differences below 7 levels are damped as noise, and so is what would push shadows to black or
// highlights to white. `dst` may be `src`. A radius above 8, or a square that is not smaller than
// the plane, is logged, and nothing is written.
void sharpenUnsharpMask(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius,
                        int amount);

}  // namespace lowlux::wicken
