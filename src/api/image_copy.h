// Copies between a caller's images, whose records nobody has checked yet. Both give
// kInvalidArgument when formats or sizes differ, a plane is missing or the destination's pitches
// are absurd, and kUnsupported when the source has no GetImageDataSize. Neither writes a pixel
// when it fails.
#pragma once

#include "base/result.h"

namespace lowlux {

// Copies row by row, into the pitches that `dst` has; kInvalidArgument when they hold no row.
[[nodiscard]] Result copyKeepingPitches(const ImageRecord& src, const ImageRecord& dst);

// Copies whole planes, and `dst` takes the source's pitches (on kUnsupported too). A destination
// with a smaller pitch has no room for that: it keeps its pitches and is filled row by row.
[[nodiscard]] Result CopyImageByFormat(const ImageRecord& src, ImageRecord& dst);

}  // namespace lowlux
