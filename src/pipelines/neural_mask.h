#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Pipeline B: finds the person behind the caller's first face. A network that fails means no face.
void computeNeuralMask(Capture& capture);

}  // namespace lowlux
