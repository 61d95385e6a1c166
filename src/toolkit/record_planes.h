// The planes of a caller's ImageRecord, read as the format that an operation expects, whatever the
// record itself says.
#pragma once

#include <algorithm>

#include "base/image.h"

namespace lowlux::toolkit {

inline bool hasPlanesOf(PixelFormat format, const ImageRecord& image) {
  return std::count(image.ppu8Plane, image.ppu8Plane + layoutOf(format)->planes, nullptr) == 0;
}

// Chroma sizes round down.
inline Plane<u8> planeAs(PixelFormat format, ImageRecord image, int index = 0) {
  const FormatLayout layout = *layoutOf(format);
  return {image.ppu8Plane[index], static_cast<int>(layout.rowBytes(index, image.i32Width)),
          layout.rows(index, image.i32Height), image.i32Pitch[index]};
}

}  // namespace lowlux::toolkit
