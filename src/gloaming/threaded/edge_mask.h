#pragma once

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// A soft mask of the edges: 0 where the smoothed gradient is at most an eighth of `threshold`, 255
// from `threshold` on. All 0 for a plane under 3 x 3.
[[nodiscard]] Result EdgeMaskStage(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> mask,
                                   int threshold);

// The plain sums, rising to the right and downward. Edges repeat.
void SobelX8(ConstPlane<u8> src, Plane<i16> gradient);
void SobelY8(ConstPlane<u8> src, Plane<i16> gradient);

// Rounded, at most 255.
void GradientMagnitude8(ConstPlane<i16> gx, ConstPlane<i16> gy, Plane<u8> dst);

// Maps samples along the straight line through two points (input, output), also beyond them. With
// equal inputs that is a step, which is 0 at the input itself. `dst` may be `src`.
void LinearStretch8(ConstPlane<u8> src, Plane<u8> dst, Point<int> low, Point<int> high);

}  // namespace lowlux::gloaming
