// Single pixels of the formats that the detector takes, as colour and as grey, by full-range
// BT.601. Unlike in kernels/colour.h every term is rounded down on its own, so white has a grey of
// 254.
#pragma once

#include <algorithm>

#include "base/image.h"
#include "kernels/colour.h"

namespace lowlux::facedetect {

// Every `step`th byte of a plane's rows, from the one at `offset`.
struct Channel {
  const u8* first;
  std::ptrdiff_t pitch;
  int step;

  Channel(const ImageRecord& image, int plane, int offset = 0, int bytesApart = 1)
      : first(image.ppu8Plane[plane] + offset), pitch(image.i32Pitch[plane]), step(bytesApart) {}

  int at(int x, int y) const { return first[y * pitch + std::ptrdiff_t{x} * step]; }
};

struct RgbReader {
  Channel r, g, b;

  Rgb colour(int x, int y) const { return {r.at(x, y), g.at(x, y), b.at(x, y)}; }
  int grey(int x, int y) const {
    return (r.at(x, y) * 19595 >> 16) + (g.at(x, y) * 38470 >> 16) + (b.at(x, y) * 7471 >> 16);
  }
};

struct YuvReader {
  Channel luma, u, v;
  Size size;
  int rowsPerChromaRow = 2;

  // The last row or column of an odd size has no chroma of its own and takes its neighbour's.
  Rgb colour(int x, int y) const {
    const int chromaX = std::min(x / 2, size.width / 2 - 1);
    const int chromaY = std::min(y / rowsPerChromaRow, size.height / rowsPerChromaRow - 1);
    const int blue = u.at(chromaX, chromaY) - 128;
    const int red = v.at(chromaX, chromaY) - 128;
    const int level = luma.at(x, y);
    return {level + (red * 359 >> 8), level - (blue * 88 >> 8) - (red * 183 >> 8),
            level + (blue * 454 >> 8)};
  }
  int grey(int x, int y) const { return luma.at(x, y); }
};

template <typename T>
struct GreyReader {
  Plane<const T> plane;

  Rgb colour(int x, int y) const { return {grey(x, y), grey(x, y), grey(x, y)}; }
  int grey(int x, int y) const { return plane.at(x, y); }
};

// Calls use(reader) with the image's reader; false for a format that has none.
template <typename Use>
bool withReaderOf(const ImageRecord& image, Use use) {
  const auto packed = [&](int offset, int step) { return Channel(image, 0, offset, step); };
  const auto plane = [&](int index) { return Channel(image, index); };
  const auto paired = [&](int offset) { return Channel(image, 1, offset, 2); };
  const auto read = [&](const auto& reader) {
    use(reader);
    return true;
  };
  const PixelFormat format = image.u32Format;
  const Size size = sizeOf(image);
  switch (format) {
    case kBgr24:
      return read(RgbReader{packed(2, 3), packed(1, 3), packed(0, 3)});
    case kRgb24:
      return read(RgbReader{packed(0, 3), packed(1, 3), packed(2, 3)});
    case kBgra32:
      return read(RgbReader{packed(2, 4), packed(1, 4), packed(0, 4)});
    case kRgba32:
      return read(RgbReader{packed(0, 4), packed(1, 4), packed(2, 4)});
    case kYuyv:
      return read(YuvReader{packed(0, 2), packed(1, 4), packed(3, 4), size, 1});
    case kI420:
      return read(YuvReader{plane(0), plane(1), plane(2), size});
    case kYv12:
      return read(YuvReader{plane(0), plane(2), plane(1), size});
    case kNv12:
    case kNv21:
      return read(YuvReader{plane(0), paired(uOffset(format)), paired(vOffset(format)), size});
    case kGray8:
      return read(GreyReader<u8>{planeOf<u8>(image, 0)});
    case kGray16:
      return read(GreyReader<u16>{planeOf<u16>(image, 0)});
    default:
      return false;
  }
}

}  // namespace lowlux::facedetect
