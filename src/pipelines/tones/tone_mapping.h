// Shapes the tones of the fused 12-bit luminance.
#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// The mean, from 0 to 1, that the picture should have: the reference's luma in the shadows, that of
// the frame below it elsewhere, and no highlight counting as more than three quarters.
double targetMeanLuma(ConstPlane<u8> referenceLuma, ConstPlane<u8> lumaBelow);

// Compresses `luma` into 0..4095 and fits its mean to `targetMean`. Pipeline A then darkens strong
// lights, and B lifts the person in a burst that needed compressing. `luma` is used up.
OwnedPlane<u16> toneMapLuma(const Capture& capture, OwnedPlane<i32> luma, double targetMean);

// The same from the capture's exposedLuma to its tonedLuma.
void mapTones(Capture& capture);

// Leaves room for colour around whatever nearly clips a channel even in the darkest frame, by a
// power of up to 1.15 that fades out with the distance.
void darkenColourHighlights(MemoryManager* memory, const Frame& darkest, Plane<u16> luma);

}  // namespace lowlux
