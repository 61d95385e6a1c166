// The task pool's bicubic resampling (threadpool/bicubic.h) on one thread and in lent memory.
#pragma once

#include "toolkit/scratch.h"

namespace lowlux::toolkit {

// Between planes of one size this is a copy, whatever the scratch. Otherwise all sides are at
// least 5, and the scratch has 32 bytes for each destination column.
ImgStatus ImgResizePlaneBicubic(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);

// The same without the checks and the copy.
void ImgResizeBicubicKernel(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux::toolkit
