#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::gloaming {

struct RangeKernel {
  float centreWeight;  // of the guide's centre, beside the values around it
  float rangeFactor;   // a value weighs (1 + rangeFactor x difference^2)^3, from 0 to 1, where the
                       // guide differs from its centre by 255 x difference
  int radius;
};

// Those rows of the weighted mean of the values in a square around each pixel, as far as the planes
// have them. `guide` may be `values`.
void RangeKernelRows(ConstPlane<u8> guide, ConstPlane<u8> values, Plane<u8> dst,
                     const RangeKernel& kernel, Range rows);

// The same for 7 x 7 pixels of a plane that guides itself. The centre weighs 11 in all, and a
// difference of 255 x sqrt(strength / 5000) or more nothing. `dst` may be `src`.
void RangeKernelFilter(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, float strength);

}  // namespace lowlux::gloaming
