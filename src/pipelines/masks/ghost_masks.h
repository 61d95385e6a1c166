#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Gives each region in which the frames disagree to a single frame, and builds the masks by which
// the frames are blended at full size.
void buildGhostMasks(Capture& capture);

}  // namespace lowlux
