#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Restores detail, lifts shadows, builds the edge mask and dithers the luma to 8 bits.
void processLuma(Capture& capture);

}  // namespace lowlux
