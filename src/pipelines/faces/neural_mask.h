#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Pipeline B: finds the person behind the caller's first face. A network that fails means no face.
void computeNeuralMask(Capture& capture);

// Makes the network's full-size mask the capture's personWeight, capped at the full weight, 128.
void adoptNeuralMask(Capture& capture, ConstPlane<u8> personMask);

}  // namespace lowlux
