#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

// The median of each 3 x 3 neighbourhood; the outermost rows and columns are copied. `dst` may be
// `src`.
void medianFilter3x3(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux
