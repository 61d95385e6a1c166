// At each pixel one frame is chosen as the best exposed. Its weight is 128; darker frames get up
// to 41, the more the nearer their luma is to 164, and brighter frames 0.
#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Makes every frame's weightMap. Pipeline B, given a face, first fits personWeight to the picture's
// edges, and judges the person by luma alone.
void buildExposureWeights(Capture& capture);

// Makes every frame's colourWeight, which favours brighter frames: their colours are less noisy.
// The weights are not smoothed.
void buildChromaWeights(Capture& capture);

}  // namespace lowlux
