#pragma once

#include "gloaming/control/burst.h"
#include "gloaming/control/context.h"

namespace lowlux::gloaming {

// One run on frames that have been checked: chooses the reference, drops blurred frames, aligns the
// rest and merges them into `output`, which may be one of them; with none, into the reference. Sets
// the reference index and the valid rectangle of `params`, leaves the guide mask and the combined
// map in the context, and uses up its scene mask whatever happens.
[[nodiscard]] Result GloamingFuseFrames(GloamingContext& context, GloamingFrameList frames,
                                        ImageRecord* output, GloamingParams& params);

}  // namespace lowlux::gloaming
