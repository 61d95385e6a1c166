#pragma once

#include "base/result.h"
#include "gloaming/control/params.h"
#include "pipelines/capture.h"

namespace lowlux {

// Has the denoising engine merge the brightest frames of a burst into the reference, and cleans the
// frame below it. The engine's codes pass through: a group of one frame gives kInvalidArgument.
// Uses up the portrait.
// Also: setupReferenceGroup.
[[nodiscard]] Result mergeReferenceGroup(Capture& capture);

// What the engine is told for the group, and for the frame below it.
gloaming::GloamingParams paramsForGroup(const Capture& capture);
gloaming::GloamingParams paramsForFrameBelow(const Capture& capture,
                                             gloaming::GloamingParams groupParams);

}  // namespace lowlux
