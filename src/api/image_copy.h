// Copies between a caller's images, whose records nobody has checked yet. Both give
// kInvalidArgument when formats or sizes differ, a plane is missing or the destination's pitches
// are absurd, and kUnsupported when the source has no GetImageDataSize. Neither writes a pixel
// when it fails, nor ever touches what lies between the rows.
#pragma once

#include "base/result.h"

namespace lowlux {

// Copies into the pitches that `dst` has.
[[nodiscard]] Result copyKeepingPitches(const ImageRecord& src, ImageRecord dst);

// `dst` takes the source's pitches (on kUnsupported too), unless one of its own is smaller: then it
// has no room for them and keeps its own.
[[nodiscard]] Result CopyImageByFormat(const ImageRecord& src, ImageRecord& dst);

}  // namespace lowlux
