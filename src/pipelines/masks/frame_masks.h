#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Makes every frame's frameMask: a frame covers the darker ones wherever it is not close to
// clipping, and fades out towards such places. Ghost regions go to their owners; pipeline A then
// gives the person to the reference.
void buildFrameMasks(Capture& capture);

// Fits them to the frames' luma, for the composition at full size.
void fitFrameMasks(Capture& capture);

}  // namespace lowlux
