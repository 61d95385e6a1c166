#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Gives each region in which the frames disagree to a single frame.
// Also: buildGhostMasks.
void markGhostRegions(Capture& capture);

}  // namespace lowlux
