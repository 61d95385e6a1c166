#pragma once

#include "base/result.h"
#include "pipelines/capture.h"

namespace lowlux {

// Enlarges the part of the picture that all frames cover into the caller's output; with
// cropRectOut, a burst's picture is copied as it is and that part is reported.
[[nodiscard]] Result finishOutputRect(Capture& capture);

}  // namespace lowlux
