// Removes noise from one plane by shrinking the DCT coefficients of overlapping blocks.
// Scratch is a few dozen rows for each thread.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

// dctDenoisePlane at 2.5 times `sigma`, the noise in grey levels, then a 3 x 3 median. A sigma of
// 0 or less, or a plane narrower or lower than 16, changes nothing.
void denoiseBlocks(MemoryManager* memory, Plane<u8> plane, float sigma);

// In 16 x 16 blocks, 6 pixels apart and the last flush with the border, every coefficient X
// becomes X^3 / (X^2 + threshold^2); the mean too, so flat dark areas get darker. The threshold
// goes smoothly from `thrLow` to `thrHigh` where the two frequencies add up to 9. The blocks are
// averaged under a trapezoid window. A plane that holds no block is copied. `dst` may be `src`.
void dctDenoisePlane(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, float thrHigh,
                     float thrLow);

}  // namespace lowlux
