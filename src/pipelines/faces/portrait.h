#pragma once

#include "base/result.h"
#include "pipelines/capture.h"

namespace lowlux {

// Pipeline A: looks for a face in the reference before other frames are merged into it, and for
// the person behind it. They make the capture's portrait and its personScore.
[[nodiscard]] Result findPortrait(Capture& capture);

// Softens the portrait's mask, takes personScore from it, and keeps the portrait for the merge.
void keepPortrait(Capture& capture, Portrait portrait);

}  // namespace lowlux
