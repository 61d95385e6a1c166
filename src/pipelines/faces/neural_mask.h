#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Pipeline B: finds the person behind the caller's first face. A network that fails means no face.
void computeNeuralMask(Capture& capture);

// Makes the network's full-size mask the capture's nnMask. Pipeline A first softens it, in place;
// B caps it at the full weight, 128, and has a face from then on.
void adoptNeuralMask(Capture& capture, Plane<u8> personMask);

}  // namespace lowlux
