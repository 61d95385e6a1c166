// Integral images: entry (x, y) sums the samples left of column x and above row y, modulo 2^32. So
// they are one entry wider and higher than their picture.
#pragma once

#include <optional>

#include "toolkit/status.h"

namespace lowlux::toolkit {

ImgStatus ImgIntegral(ConstPlane<u8> src, Plane<u32> integral);

// Sums only the rectangle, clipped to the plane. The entries that do not end on one of its samples
// are 0.
ImgStatus ImgIntegralRect(ConstPlane<u8> src, Plane<u32> integral, std::optional<Rect> rect);

inline bool holdsIntegralOf(Size size, ConstPlane<u32> integral) {
  return covers(integral.size(), {size.width + 1, size.height + 1});
}

// The entries of sample(x, y) over `rect`, with the zeros above and left of them.
template <typename Sample>
void integrate(const Rect& rect, Plane<u32> integral, Sample sample) {
  std::fill_n(&integral.at(rect.left, rect.top), rect.width() + 1, 0);
  for (int y = rect.top; y < rect.bottom; ++y) {
    u32 sum = integral.at(rect.left, y + 1) = 0;
    for (int x = rect.left; x < rect.right; ++x) {
      sum += sample(x, y);
      integral.at(x + 1, y + 1) = integral.at(x + 1, y) + sum;
    }
  }
}

}  // namespace lowlux::toolkit
