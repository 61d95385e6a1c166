// The ways from a source image to a model's input: cut to a box, which is clipped to the image,
// resized to fill the BGR destination and, from YUV, turned clockwise. A box with nothing in it, or
// an image of another format, is kInvalidArgument. They throw std::bad_alloc.
#pragma once

#include <optional>

#include "base/image.h"

namespace lowlux::drova {

using PrepareYuvInput = Result(MemoryManager* memory, int angle, const ImageRecord& source,
                               ImageRecord destination, std::optional<Rect> box);
using PrepareRgbInput = Result(MemoryManager* memory, const ImageRecord& source,
                               ImageRecord destination, std::optional<Rect> box);

// Bilinear. Any angle but 90, 180 and 270 leaves the picture as it is.
PrepareYuvInput NnPrepareNv21Input;
PrepareYuvInput NnPrepareNv12Input;
PrepareRgbInput NnPrepareRgb24Input;

// With NnResizeU8 and NnRotateInterleaved. The box includes its right and bottom. Of a YUV image it
// holds at least 2 x 2 pixels, or the converter refuses it.
PrepareYuvInput NnPrepareNv21InputArea;
PrepareYuvInput NnPrepareNv12InputArea;
PrepareRgbInput NnPrepareRgb24InputArea;

// By 0, 90, 180, 270 or 360 degrees, else kInvalidArgument. The widths count bytes.
Result NnRotateInterleaved(int angle, ConstPlane<u8> src, Plane<u8> dst, int bytesPerPixel);

}  // namespace lowlux::drova
