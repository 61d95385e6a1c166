#pragma once

#include "base/result.h"
#include "pipelines/capture.h"

namespace lowlux {

// Has the denoising engine merge the brightest frames of a burst into the reference, and cleans the
// frame below it. The engines' codes pass through: a group of one frame gives kInvalidArgument.
[[nodiscard]] Result mergeReferenceGroup(Capture& capture);

}  // namespace lowlux
