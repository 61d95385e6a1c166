#pragma once

#include "base/plane.h"
#include "core/reduce/reduced_frame.h"

namespace lowlux {

// How R, G and B change when a pixel gets brighter. When it gets darker they are always offset.
enum class Brightening {
  kOffset,  // all by the same amount, which leaves the chroma as it is until a channel clips
  kScale,   // all by the same factor, as more light would; fades in over the first 20 levels
};

// The chroma that `frame` would have at the brightness of `fusedLuma`, in 12 bits with grey at
// 2048. Where the frame's luma is 0 it has no colour to give, and the result is grey.
void matchChromaToLuma(const ReducedFrame& frame, ConstPlane<u8> fusedLuma, Plane<i16> u,
                       Plane<i16> v, Brightening brightening);

}  // namespace lowlux
