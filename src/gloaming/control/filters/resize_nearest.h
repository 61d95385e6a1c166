#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::gloaming {

// dst(x, y) is the sample of `src` nearest to (x, y) times the ratio of their sizes; 0 when `src`
// is empty.
void ResizeNearestParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux::gloaming
