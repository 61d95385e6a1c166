#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Marks what moved between the reference and another frame of its group, then drops that frame.
void buildMotionMask(Capture& capture);

}  // namespace lowlux
