// From the caller's frames to a list that the pipelines can trust.
#pragma once

#include "base/result.h"
#include "pipelines/request.h"

namespace lowlux {

// The first 20 frames, unchecked; unused records are empty. When all EVs are 0 the caller has
// given none, and the usual bracket is assumed.
FrameList frameListOf(const InputFrameList& frames);

// The index of the last frame of normal exposure. Without one it is 3, even if the list is shorter.
int normalExposureOf(const InputFrameList& frames);

// kInvalidArgument unless the frames and the output are NV12 or NV21 images of one format and one
// size within the limits of formats.h, with both planes, pitches that hold a row, and finite EVs.
// No two frames may share a plane, since each is overwritten; the output may be one of them.
[[nodiscard]] Result checkBurst(const FrameList& list, const ImageRecord& output);

}  // namespace lowlux
