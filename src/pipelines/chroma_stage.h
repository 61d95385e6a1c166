#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Recolours every frame to the fused luma and fuses the colours.
void processChroma(Capture& capture);

}  // namespace lowlux
