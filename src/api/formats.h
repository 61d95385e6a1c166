// The formats that the front end can name, copy and dump: many more than the pipelines process.
#pragma once

#include "base/pixel_format.h"

namespace lowlux {

// Beyond these a record describes no real image. Within them, offsets into a plane fit an int.
inline constexpr int kLongestSide = 1 << 14;
inline constexpr int kLargestPitch = 1 << 16;

// 1 to 9 for the YUV layouts, 128 to 152 for the others, 0 for an unknown format.
using FormatIndex = int;

struct FormatInfo {
  PixelFormat code = 0;
  FormatIndex index = 0;
  const char* extension = "";  // of a dump file, with its point
  bool hasStride = false;      // whether dump names give the pitch in pixels, or 0
};

// A default FormatInfo for an unknown format.
const FormatInfo& formatInfoOf(PixelFormat format);

inline FormatIndex PixelFormatToIndex(PixelFormat format) { return formatInfoOf(format).index; }
inline const char* GetFormatExtension(PixelFormat format) { return formatInfoOf(format).extension; }

// layoutOf as copies and dumps take it: an unknown or bit-packed format has no planes, and NV41 a
// chroma plane as high as NV21's.
FormatLayout storedLayoutOf(PixelFormat format);

// The bytes of one plane, row padding included.
i64 planeBytes(const ImageRecord& image, int plane);

// The bytes of all planes. 0 for a format without planes, and when the height or a pitch is
// negative or beyond the limits above.
i64 GetImageDataSize(const ImageRecord& image);

// Whether every plane that the format uses is set.
bool hasAllPlanes(const ImageRecord& image);

}  // namespace lowlux
