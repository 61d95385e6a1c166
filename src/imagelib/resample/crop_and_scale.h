#pragma once

#include "base/image.h"

namespace lowlux::wicken {

// Enlarges a rectangle of `src` to all of `dst`, another image of the same size and format: luma
// bicubically, chroma by the nearest sample. `rect` is clamped to the image, then cut at its right
// or bottom to the image's aspect ratio, and the caller gets it back so. The whole image is copied.
//
// kInvalidArgument when the images differ or less than 5 x 5 is left; kUnsupported for scaling
// anything but grey, I420 or a semi-planar format. Whatever fails, by a result or by
// std::bad_alloc, has written no pixel.
[[nodiscard]] Result cropAndScale(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                                  Rect& rect);

}  // namespace lowlux::wicken
