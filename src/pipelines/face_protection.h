#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Pipeline A: looks for a face in the reference and, given one, builds the masks that protect it.
void protectFaces(Capture& capture);

}  // namespace lowlux
