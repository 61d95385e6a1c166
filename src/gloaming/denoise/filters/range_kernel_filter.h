#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "threadpool/thread_pool.h"

namespace lowlux::gloaming {

// The weighted mean of the 7 x 7 pixels around each, as far as the plane has them. The centre
// weighs 11 and the others up to 1, but nothing from a difference of 255 x sqrt(strength / 5000)
// on. `dst` may be `src`.
void RangeKernelFilter(MemoryManager* memory, ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst,
                       float strength);

}  // namespace lowlux::gloaming
