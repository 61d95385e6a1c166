#pragma once

#include "gloaming/control/burst.h"
#include "gloaming/control/context.h"

namespace lowlux::gloaming {

// GloamingProcess, except that exhausted memory is thrown: the checks, and the way from the merged
// picture to the caller's image.
[[nodiscard]] Result GloamingProcessChecked(GloamingContext& context, GloamingParams& params,
                                            GloamingFrameList frames, ImageRecord* output);

}  // namespace lowlux::gloaming
