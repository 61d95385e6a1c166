// The 3 x 3 derivatives, unscaled. Across x, and turned for y:
//
//   -kSide    0  kSide
//   -kMiddle  0  kMiddle
//   -kSide    0  kSide
#pragma once

#include <functional>

#include "base/numbers.h"
#include "kernels/border.h"

namespace lowlux {

template <int kSide, int kMiddle>
struct SlopeFilter {
  // From three rows and three columns in them.
  static Point<i16> of(const u8* above, const u8* row, const u8* below, int left, int x,
                       int right) {
    const auto weigh = [](i16 a, i16 b, i16 c) {
      return static_cast<i16>(kSide * (a + c) + kMiddle * b);
    };
    return {weigh(above[right] - above[left], row[right] - row[left], below[right] - below[left]),
            weigh(below[left] - above[left], below[x] - above[x], below[right] - above[right])};
  }

  // The pixel's neighbours must exist.
  static Point<i16> at(ConstPlane<u8> image, int x, int y) {
    return of(image.row(y - 1), image.row(y), image.row(y + 1), x - 1, x, x + 1);
  }

  // code(slopes) for an area of the image, into the top left of `dx` and `dy`.
  template <typename T, typename Code = std::identity>
  static void over(ConstPlane<u8> image, const Rect& area, Border border, Plane<T> dx, Plane<T> dy,
                   Code code = {}) {
    const int width = image.width;
    const int first = area.left;
    const Range inner{std::max(area.left, 1), std::min(area.right, width - 1)};
    for (int y = area.top; y < area.bottom; ++y) {
      const u8* const above = rowWithBorder(image, y - 1, border);
      const u8* const row = image.row(y);
      const u8* const below = rowWithBorder(image, y + 1, border);
      T* const across = dx.row(y - area.top);
      T* const down = dy.row(y - area.top);
      const auto put = [=](int left, int x, int right) {
        const Point<T> slope = code(of(above, row, below, left, x, right));
        across[x - first] = slope.x;
        down[x - first] = slope.y;
      };
      LOWLUX_INDEPENDENT_ITERATIONS
      for (int x = inner.begin; x < inner.end; ++x) put(x - 1, x, x + 1);
      for (const int x : {0, width - 1}) {
        if (x < area.left || x >= area.right) continue;
        put(insideIndex(x - 1, width, border), x, insideIndex(x + 1, width, border));
      }
    }
  }
};

using Sobel = SlopeFilter<1, 2>;
using Scharr = SlopeFilter<3, 10>;

}  // namespace lowlux
