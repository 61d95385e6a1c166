// From a pyramid fusion, whose 16-bit range is overshot at both ends, to a luminance of 12 bits
// that starts at the picture's black level. `referenceLuma` is the reference frame's.
#pragma once

#include "base/owned_plane.h"
#include "pipelines/traits.h"

namespace lowlux {

inline constexpr int kWhite12 = 4095;

// Takes off the black level b, in place. The result lies in 0 .. 4095 - b.
void normaliseShadowLuma(MemoryManager* memory, ConstPlane<u8> referenceLuma, Plane<i32> fused);

// Maps, in place, the black level b to 0 and each place's own brightness target to the picture's
// target G. The result lies in 0 .. G - b, which may be well above 4095. `bestExposedLuma` comes
// from buildBestExposedLuma.
void mapLuminanceTargets(MemoryManager* memory, ConstPlane<u8> referenceLuma,
                         ConstPlane<u8> bestExposedLuma, Plane<i32> fused,
                         const PipelineTraits::Tones& tones);

}  // namespace lowlux
