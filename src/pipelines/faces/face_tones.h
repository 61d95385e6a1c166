// Tone mapping suits a scene, not a face. These steps lead the fused luma back to the way the
// reference frame shows the person. Both change `lumaQ8`, which has the reference's work size.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "core/reduce/reduced_frame.h"

namespace lowlux {

// A Laplacian blend that takes the reference's own luma by `personWeight`, 0..128. If more than a
// quarter of the reference is nearly white, it is held to level 224 away from the person.
void blendNeuralMaskRegion(MemoryManager* memory, const ReducedFrame& reference,
                           ConstPlane<u8> personWeight, Plane<i32> lumaQ8);

// Applies to the whole plane the gamma, 0.8 .. 1.15, that gives the face (`faceArea` above 128) its
// mean in the reference. It fades in between levels 40 and 56. A face smaller than a thirtieth of
// the picture changes nothing.
void fitFaceToneCurve(ConstPlane<u8> referenceLuma, ConstPlane<u8> faceArea, Plane<i32> lumaQ8);

}  // namespace lowlux
