#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Chooses the frame that exposes each pixel best and weighs all frames by that choice.
void buildExposureWeights(Capture& capture);

}  // namespace lowlux
