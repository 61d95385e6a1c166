#pragma once

#include "gloaming/control/burst.h"
#include "gloaming/control/params.h"

namespace lowlux::gloaming {

// Takes impulse noise out of every frame, in place, with the medians that the pre-filter fields of
// `params` choose: first luma, then chroma. `guideMask`, unless empty, marks where 8-bit luma keeps
// its detail. Chroma that is too small to be halved first, as asked, stays as it is.
// kInvalidArgument, before that stage changes anything, for a choice that does not exist.
[[nodiscard]] Result PrefilterFrames(MemoryManager* memory, GloamingFrameList frames,
                                     const GloamingParams& params, ConstPlane<u8> guideMask);

}  // namespace lowlux::gloaming
