#include "api/formats.h"

#include <algorithm>
#include <iterator>

namespace lowlux {
namespace {

// Code, index, extension, {planes, bytes per pixel, chroma steps}, stride in dump names.
constexpr FormatInfo kFormats[] = {
    {0x802, 1, ".NV21", {2, 1, 1, 2}, true},
    {0x801, 2, ".NV12", {2, 1, 1, 2}, true},
    {0x601, 3, ".I420", {3, 1, 2, 2}, true},
    {0x605, 4, ".YV12", {3, 1, 2, 2}, true},
    {0x501, 5, ".YUYV", {1, 2}, true},
    {0x603, 6, ".I422H", {3, 1, 2, 1}},
    {0x602, 7, ".I422V", {3, 1, 1, 2}},
    {0x604, 8, ".I444", {3, 1, 1, 1}},
    {0x805, 9, ".NV41", {2, 1, 2, 2}},
    {0x302, 128, ".BGRA32", {1, 4}, true},
    {0x304, 129, ".ARGB32", {1, 4}, true},
    {0x201, 130, ".BGR24", {1, 3}, true},
    {0x204, 131, ".RGB24", {1, 3}, true},
    {0x101, 132, ".B5G6R5", {1, 2}, true},
    {0x105, 133, ".R5G6B5", {1, 2}, true},
    {0x701, 134, ".GRAY", {1, 1}},
    {0xC02, 135, ".GRAY16", {1, 2}},
    {0xD01, 136, ".RAW10RGGB10"},
    {0xD02, 137, ".RAW10GRBG10"},
    {0xD03, 138, ".RAW10GBRG10"},
    {0xD04, 139, ".RAW10BGGR10"},
    {0xD05, 140, ".RAW12RGGB12"},
    {0xD06, 141, ".RAW12GRBG12"},
    {0xD07, 142, ".RAW12GBRG12"},
    {0xD08, 143, ".RAW12BGGR12"},
    {0xD09, 144, ".RAW10RGGB16", {1, 2}},
    {0xD0A, 145, ".RAW10GRBG16", {1, 2}},
    {0xD0B, 146, ".RAW10GBRG16", {1, 2}},
    {0xD0C, 147, ".RAW10BGGR16", {1, 2}},
    {0x305, 148, ".RGBA32", {1, 4}, true},
    {0xE01, 149, ".RAW10GRAY10"},
    {0xE81, 150, ".RAW10GRAY16", {1, 2}},
    {0xF01, 151, ".P010_MSB", {2, 2, 1, 2}, true},
    {0xF02, 152, ".P010_LSB", {2, 2, 1, 2}, true},
};

constexpr FormatInfo kUnknownFormat;

}  // namespace

const FormatInfo& formatInfoOf(PixelFormat format) {
  const auto found = std::ranges::find(kFormats, format, &FormatInfo::code);
  return found == std::end(kFormats) ? kUnknownFormat : *found;
}

i64 planeBytes(const ImageRecord& image, int plane) {
  const int rows = formatInfoOf(image.u32Format).layout.rows(plane, image.i32Height);
  return i64{rows} * image.i32Pitch[plane];
}

i64 GetImageDataSize(const ImageRecord& image) {
  if (image.i32Height < 0 || image.i32Height > kLongestSide) return 0;
  i64 size = 0;
  for (int plane = 0; plane < formatInfoOf(image.u32Format).layout.planes; ++plane) {
    if (image.i32Pitch[plane] < 0 || image.i32Pitch[plane] > kLargestPitch) return 0;
    size += planeBytes(image, plane);
  }
  return size;
}

bool hasAllPlanes(const ImageRecord& image) {
  const int planes = formatInfoOf(image.u32Format).layout.planes;
  return std::count(image.ppu8Plane, image.ppu8Plane + planes, nullptr) == 0;
}

}  // namespace lowlux
