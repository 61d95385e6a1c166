#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Makes the chromaWeights. Pipeline B uses the weight maps of the luma's fusion; pipeline A has its
// own.
void weighColours(Capture& capture);

// Recolours every frame to fusedLuma and fuses the colours into fusedU and fusedV.
void processChroma(Capture& capture);

}  // namespace lowlux
