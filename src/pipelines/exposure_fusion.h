#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Fuses the frames' luma by their weights and maps the tones of the result.
void fuseExposures(Capture& capture);

}  // namespace lowlux
