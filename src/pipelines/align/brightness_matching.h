#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Aligns the full-size frames in place, carries the reference's clean highlights into the frame
// below it, and reduces every frame to work size.
void matchBrightness(Capture& capture);

}  // namespace lowlux
