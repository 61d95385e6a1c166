// Every conversion reads a run of pixels, does its arithmetic on them and writes them. Between the
// three steps each pixel has all three channels, whatever the formats share or pack.
#pragma once

#include <array>

#include "base/image.h"

namespace lowlux::toolkit {

struct PixelRun {
  static constexpr int kLongest = 1024;

  int left;   // even
  int count;  // at most kLongest
  int rowWidth;
  u8 alpha;
  // R, G, B or Y, U, V.
  alignas(kMemoryAlignment) std::array<std::array<u8, kLongest>, 3> channels;
};

// Chroma is repeated for the pixels that share it, and taken from the row of `chromaY`.
using RunReader = void (*)(const ImageRecord& image, int y, int chromaY, PixelRun& run);
// Shared chroma is taken from even columns and, where rows share it, even rows.
using RunWriter = void (*)(const PixelRun& run, ImageRecord image, int y);

struct RunAccess {
  PixelFormat format;
  RunReader read;  // null for a format that is only written
  RunWriter write;
};

// For the formats of converters.h.
const RunAccess& runAccessOf(PixelFormat format);

}  // namespace lowlux::toolkit
