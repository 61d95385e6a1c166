// Grey-level erosion and dilation over squares of 2 * radius + 1 samples, clipped to the plane.
// `dst` has the size of `src` and may be `src`. A radius below 1 writes nothing.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

void minFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius);
void maxFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius);

}  // namespace lowlux
