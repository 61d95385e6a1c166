#pragma once

#include "base/image.h"
#include "gloaming/control/params.h"

namespace lowlux::gloaming {

// In place, as `params` choose: the learned filter (8 bits only), luma and chroma denoising, which
// `guideMask` undoes in luma where it is set, and the last touch on luma. The mask may be empty,
// and is used up. Refuses what GloamingPostProcess refuses.
[[nodiscard]] Result postProcess(MemoryManager* memory, const GloamingParams& params,
                                 Plane<u8> guideMask, ImageRecord image);

}  // namespace lowlux::gloaming
