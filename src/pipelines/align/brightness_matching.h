#pragma once

#include "pipelines/capture.h"

namespace lowlux {

// Aligns the full-size frames in place, carries the reference's clean highlights into the frame
// below it, and reduces every frame to work size, one frame after the other.
// Also: warpFrameJob, blendReferenceRows, rebuildFrameImagesJob.
void matchBrightness(Capture& capture);

inline constexpr int kAllFrames = -1;

// The same for frame `selector` alone, or for kAllFrames. The frame below the reference needs the
// reference aligned. Pipeline B carries the highlights into it whichever frame is selected.
void matchBrightness(Capture& capture, int selector);

}  // namespace lowlux
