#pragma once

#include "base/image.h"
#include "base/orientation.h"

namespace lowlux {

// Has the premask network find the person in an NV21, NV12 or I444 frame of even size, whose face
// is turned by `orientation`. On success all of `mask`, of any size, is written: 0..255, high on
// the person. kUnsupported for another format or an invalid orientation; the inference engine's
// codes pass through. Does not throw.
[[nodiscard]] Result ComputeNnMask(MemoryManager* memory, const ImageRecord& frame, Plane<u8> mask,
                                   OrientationCode orientation);

}  // namespace lowlux
