// Filters over a window of (2 * xRadius + 1) x (2 * yRadius + 1) samples, with the plane's edge
// repeated outward. A yRadius below 1 means xRadius. `dst` has the size of `src` and may be `src`.
// The window must be smaller than the plane in both directions; if not, that is logged, and nothing
// is written.
// To use windows' sums without a plane to hold them, see WindowSums in kernels/window_sums.h.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/parallel.h"
#include "base/plane.h"

namespace lowlux::wicken {

// The window's mean, rounded to the nearest. The sum of a window must fit an i32.
// Also: boxFilterColumnPass, boxSumRowsToU8, boxSumRowsToS32.
void boxFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int xRadius,
                 int yRadius = 0);
void boxFilterS32(MemoryManager* memory, ConstPlane<i32> src, Plane<i32> dst, int xRadius,
                  int yRadius = 0);

// The window's mean. `parts` (1 to kParts) decides where the running sums of a large plane start
// afresh, and with that the last bits; 1 keeps the work on the calling thread.
void boxFilterF32(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst, int xRadius,
                  int yRadius = 0, int parts = kParts);

// Up to four box filters, in place, that approximate a Gaussian of deviation sigma / 3.
void gaussianBlurU8(MemoryManager* memory, Plane<u8> plane, int sigma);
void gaussianBlurS32(MemoryManager* memory, Plane<i32> plane, int sigma);

struct ThresholdFill {
  u8 anySet;  // written where the window holds a sample other than 0
  u8 noneSet;
};
inline constexpr ThresholdFill kGrownMask{255, 0};
inline constexpr ThresholdFill kGrownMaskInverted{0, 255};

// Tells for each window whether it holds a sample other than 0.
// Also: boxFilterThresholdB.
void boxFilterThreshold(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                        ThresholdFill fill, int xRadius, int yRadius = 0);

}  // namespace lowlux::wicken
