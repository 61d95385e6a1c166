#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Samples each frame down and finds its motion and brightness against the anchor. A frame that
// cannot be tracked, or has moved by more than 3/8 of the picture, keeps the identity as its
// motion. The anchor and still frames keep the identity in both.
// Pipeline A's personScore, found on the reference, is aligned as the reference will be.
// Also: prepareFrameJob.
void registerFrames(Capture& capture);

// A work-size plane of `frame` at the anchor's brightness.
OwnedPlane<u8> withMatchedBrightness(MemoryManager* memory, ConstPlane<u8> luma,
                                     const Frame& frame);

// A work-size plane of `frame` in the anchor's place. Along the borders that the frame does not
// cover, it stays as it was.
OwnedPlane<u8> alignedCopy(MemoryManager* memory, ConstPlane<u8> plane, const Frame& frame);

}  // namespace lowlux
