#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Rebuilds every frame at full size as the fused picture plus the frame's own detail, and blends
// the frames by their masks into `picture`, which takes the spare image. The frames' work-size
// planes are used up.
void composeOutput(Capture& capture);

}  // namespace lowlux
