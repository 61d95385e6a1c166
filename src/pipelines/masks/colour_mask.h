#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Converts every frame to RGB and marks strongly coloured lights.
void buildColourMask(Capture& capture);

}  // namespace lowlux
