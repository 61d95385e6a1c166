// The one loop behind every line of converters.h.
#pragma once

#include "toolkit/convert/colour_arithmetic.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

inline constexpr u8 kOpaque = 255;

// Which images a converter takes, and which of their pixels it converts.
struct Walk {
  Size smallest;
  Size step;  // columns and rows beyond the last whole step are left as they were
  bool refusesOddHeights = false;   // the last row would need a chroma row that is not there
  bool repeatsUpperChroma = false;  // odd rows take the chroma of the row above
};

// Calling one converts as much of the source as the destination holds; a smaller source is
// ImgErrUnsupported. Every plane is stepped by its own pitch.
struct Converter {
  PixelFormat from;
  PixelFormat to;
  Arithmetic arithmetic;  // null to move the samples as they are
  Walk walk;
  bool checksFormats = true;

  // `alpha` is stored in destinations that have one.
  ImgStatus operator()(const ImageRecord* src, ImageRecord* dst, u8 alpha = kOpaque) const;

  // The two halves of the call. `rows` start on an even row; calls may run side by side.
  ImgStatus check(const ImageRecord* src, const ImageRecord* dst) const;
  void convertRows(const ImageRecord& src, ImageRecord dst, Range rows, u8 alpha) const;
};

}  // namespace lowlux::toolkit
