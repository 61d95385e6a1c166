#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Gives each region in which the frames disagree to a single frame: buildGhostMasks, but for its
// last step, which is buildFrameMasks.
void markGhostRegions(Capture& capture);

}  // namespace lowlux
