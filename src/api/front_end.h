// One call of the camera process becomes one run of a pipeline.
#pragma once

#include "api/handle.h"
#include "base/result.h"

namespace lowlux {

// Picks the tuning, checks the burst and fuses it into the pixels of `output`, with dumps before
// and after when the handle asks for them. Frames under 1280 x 720 give kUnsupported, and the
// normal exposure is copied so that the shot is not lost.
[[nodiscard]] Result ProcessFrames(const ApiHandle& handle, i32 iso, const InputFrameList& frames,
                                   ImageRecord output);

// A capture in bypass: copies the frame as CopyImageByFormat does, but a failure leaves the record
// of the output as it was. Does nothing for a frame without pixels, or with the output's own.
[[nodiscard]] Result passThrough(const ImageRecord& frame, ImageRecord& output);

}  // namespace lowlux
