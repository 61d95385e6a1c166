#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Fuses the frames' luma by their weights into exposedLuma, and finds the targetMean for its tones.
// Afterwards every ghost region has the weight 255 in its owner's map and 0 in the others.
void fuseExposures(Capture& capture);

// Where `luma` is dark, fades it in place into `shadows`, a fusion that no highlight has pulled
// down, scaled to be as bright there. Does nothing when under a fifteenth of the picture is dark.
void blendShadows(ConstPlane<i32> shadows, Plane<i32> luma);

}  // namespace lowlux
