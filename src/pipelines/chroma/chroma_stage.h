#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Recolours every frame to fusedLuma and fuses the colours into fusedU and fusedV. Pipeline B uses
// the weight maps of the luma's fusion; pipeline A replaces them by its own.
void processChroma(Capture& capture);

}  // namespace lowlux
