/*
 * Looks up pixel formats in one table and works out the plane sizes that copies and dumps rely on.
 * storedLayoutOf decides what can be stored at all: a format that it gives no planes has a
 * GetImageDataSize of 0, which callers take as a refusal. planeBytes multiplies whatever the
 * record says, so the limits on height and pitch are applied in GetImageDataSize.
 */
#include "api/formats.h"

#include <algorithm>
#include <iterator>

namespace lowlux {
namespace {

// Code, index, extension, stride in dump names.
constexpr FormatInfo kFormats[] = {
    {kNv21, 1, ".NV21", true},
    {kNv12, 2, ".NV12", true},
    {kI420, 3, ".I420", true},
    {kYv12, 4, ".YV12", true},
    {kYuyv, 5, ".YUYV", true},
    {kI422H, 6, ".I422H"},
    {kI422V, 7, ".I422V"},
    {kI444, 8, ".I444"},
    {kNv41, 9, ".NV41"},
    {kBgra32, 128, ".BGRA32", true},
    {kArgb32, 129, ".ARGB32", true},
    {kBgr24, 130, ".BGR24", true},
    {kRgb24, 131, ".RGB24", true},
    {kB5G6R5, 132, ".B5G6R5", true},
    {kR5G6B5, 133, ".R5G6B5", true},
    {kGray8, 134, ".GRAY"},
    {kGray16, 135, ".GRAY16"},
    {kBayer10Packed, 136, ".RAW10RGGB10"},
    {kBayer10Packed + 1, 137, ".RAW10GRBG10"},
    {kBayer10Packed + 2, 138, ".RAW10GBRG10"},
    {kBayer10Packed + 3, 139, ".RAW10BGGR10"},
    {kBayer12Packed, 140, ".RAW12RGGB12"},
    {kBayer12Packed + 1, 141, ".RAW12GRBG12"},
    {kBayer12Packed + 2, 142, ".RAW12GBRG12"},
    {kBayer12Packed + 3, 143, ".RAW12BGGR12"},
    {kBayer10, 144, ".RAW10RGGB16"},
    {kBayer10 + 1, 145, ".RAW10GRBG16"},
    {kBayer10 + 2, 146, ".RAW10GBRG16"},
    {kBayer10 + 3, 147, ".RAW10BGGR16"},
    {kRgba32, 148, ".RGBA32", true},
    {kGray10Packed, 149, ".RAW10GRAY10"},
    {kGray10, 150, ".RAW10GRAY16"},
    {kP010Msb, 151, ".P010_MSB", true},
    {kP010Lsb, 152, ".P010_LSB", true},
};

// Has static storage because formatInfoOf returns a reference to it. Its index of 0 is what
// storedLayoutOf tests for.
constexpr FormatInfo kUnknownFormat;

}  // namespace

const FormatInfo& formatInfoOf(PixelFormat format) {
  const auto found = std::ranges::find(kFormats, format, &FormatInfo::code);
  return found == std::end(kFormats) ? kUnknownFormat : *found;
}

FormatLayout storedLayoutOf(PixelFormat format) {
  // Must come before layoutOf is dereferenced. It also means that every format in the table needs
  // a layout there.
  if (PixelFormatToIndex(format) == 0) return {.planes = 0};
  FormatLayout layout = *layoutOf(format);
  // Pixels must fill whole bytes: 10 bits leave a remainder of 2 and lose their planes, 16 leave
  // none.
  if (layout.bitsPerPixel % 8 != 0) layout.planes = 0;
  if (format == kNv41) layout.chromaStepY = 2;
  return layout;
}

i64 planeBytes(const ImageRecord& image, int plane) {
  const int rows = storedLayoutOf(image.u32Format).rows(plane, image.i32Height);
  return i64{rows} * image.i32Pitch[plane];
}

i64 GetImageDataSize(const ImageRecord& image) {
  if (image.i32Height < 0 || image.i32Height > kLongestSide) return 0;
  // The largest plane has 16384 rows of 65536 bytes, which is 2^30; two of them already exceed an
  // int. A height of 0 is accepted but adds up to 0, and the width is not looked at.
  i64 size = 0;
  for (int plane = 0; plane < storedLayoutOf(image.u32Format).planes; ++plane) {
    if (image.i32Pitch[plane] < 0 || image.i32Pitch[plane] > kLargestPitch) return 0;
    size += planeBytes(image, plane);
  }
  return size;
}

bool hasAllPlanes(const ImageRecord& image) {
  const int planes = storedLayoutOf(image.u32Format).planes;
  // Without planes the range is empty and the answer is true, so callers must rule out such
  // formats separately.
  return std::count(image.ppu8Plane, image.ppu8Plane + planes, nullptr) == 0;
}

}  // namespace lowlux
