#pragma once

#include "base/image.h"

namespace lowlux::wicken {

// Copies between rectangles of one size that may start at odd columns and rows of images with
// subsampled chroma. Chroma starts at the first whole sample of `dstRect`, and interleaved U and V
// keep their places; a byte whose source would lie outside the image is left as it is. The images
// must not overlap. kInvalidArgument when the formats or sizes differ or a rectangle leaves its
// image; kUnsupported writes nothing.
[[nodiscard]] Result imageCopyShifted(const ImageRecord& src, const Rect& srcRect, ImageRecord dst,
                                      const Rect& dstRect);

}  // namespace lowlux::wicken
