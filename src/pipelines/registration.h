#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Finds each frame's motion and brightness against the registration reference. A frame that cannot
// be tracked keeps the identity.
void registerFrames(Capture& capture);

}  // namespace lowlux
