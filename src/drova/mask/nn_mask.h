#pragma once

#include "base/image.h"
#include "base/orientation.h"
#include "drova/mask/nn_model.h"

namespace lowlux::drova {

// Has the premask network find the person in an NV21, NV12 or I444 frame of even size, whose face
// is turned by `orientation`. On success all of `mask`, of any size, is written: high on the person
// and stretched to 0..255, or all 0 if the network sees no difference. kUnsupported for another
// format or an invalid orientation; the codes of wrapper and engine pass through. Does not throw.
[[nodiscard]] Result ComputeNnMask(MemoryManager* memory, const ImageRecord& frame, Plane<u8> mask,
                                   OrientationCode orientation,
                                   NnModelInit init = NnModelGetInitFunc());

}  // namespace lowlux::drova
