#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Rebuilds every frame at full size as the fused picture plus the frame's own detail, and blends
// the frames by their masks. The frames are only read.
void composeOutput(Capture& capture);

}  // namespace lowlux
