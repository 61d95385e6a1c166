// The 3 x 3 derivatives, unscaled. Across x, and turned for y:
//
//   -kSide    0  kSide
//   -kMiddle  0  kMiddle
//   -kSide    0  kSide
#pragma once

#include <span>

#include "base/numbers.h"
#include "kernels/border.h"

namespace lowlux::gloaming::align {

template <int kSide, int kMiddle>
struct SlopeFilter {
  // From three rows and three columns in them.
  static Point<i16> of(const u8* above, const u8* row, const u8* below, int left, int x,
                       int right) {
    const auto weigh = [](int a, int b, int c) {
      return static_cast<i16>(kSide * (a + c) + kMiddle * b);
    };
    return {weigh(above[right] - above[left], row[right] - row[left], below[right] - below[left]),
            weigh(below[left] - above[left], below[x] - above[x], below[right] - above[right])};
  }

  // The pixel's neighbours must exist.
  static Point<i16> at(ConstPlane<u8> image, int x, int y) {
    return of(image.row(y - 1), image.row(y), image.row(y + 1), x - 1, x, x + 1);
  }

  // The slopes of an area of the image, into the top left of `dx` and `dy`.
  static void over(ConstPlane<u8> image, const Rect& area, Border border, Plane<i16> dx,
                   Plane<i16> dy) {
    const int width = image.width;
    const int first = area.left;
    const Range inner{std::max(area.left, 1), std::min(area.right, width - 1)};
    for (int y = area.top; y < area.bottom; ++y) {
      const u8* const above = rowWithBorder(image, y - 1, border);
      const u8* const row = image.row(y);
      const u8* const below = rowWithBorder(image, y + 1, border);
      i16* const across = dx.row(y - area.top);
      i16* const down = dy.row(y - area.top);
      const auto put = [=](int left, int x, int right) {
        const Point<i16> slope = of(above, row, below, left, x, right);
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

inline void SobelRows(ConstPlane<u8> image, Plane<i16> dx, Plane<i16> dy, Border border,
                      Range rows) {
  Sobel::over(image, {0, rows.begin, image.width, rows.end}, border, dx.rows(rows), dy.rows(rows));
}

inline void ScharrRows(ConstPlane<u8> image, const Rect& area, Plane<i16> dx, Plane<i16> dy) {
  Scharr::over(image, area, Border::kMirror, dx, dy);
}
inline void ScharrImage(ConstPlane<u8> image, Plane<i16> dx, Plane<i16> dy) {
  ScharrRows(image, Rect::of(image.size()), dx, dy);
}

// Writes only what windows around the points, each times `scale`, can reach; never the first or the
// last column.
inline void ScharrAroundPoints(ConstPlane<u8> image, std::span<const Point<float>> points,
                               Size window, float scale, Plane<i16> dx, Plane<i16> dy) {
  const Point<int> reach{(window.width + 1) / 2, (window.height + 1) / 2};
  for (const Point<float> point : points) {
    const Point<int> centre{roundTo<i16>(point.x * scale), roundTo<i16>(point.y * scale)};
    const Rect area = Rect::at(centre - reach, {2 * reach.x + 1, 2 * reach.y + 1})
                          .intersected({1, 0, image.width - 1, image.height});
    if (!area.empty()) ScharrRows(image, area, dx.crop(area), dy.crop(area));
  }
}

// Zeroes a margin along all four edges. Nothing happens to a plane smaller than the margin.
inline void ClearDerivativeBorder(Plane<i16> slopes, Size margin) {
  const auto [width, height] = slopes.size();
  if (width < margin.width || height < margin.height) return;
  fillPlane(slopes.rows({0, margin.height}), 0);
  fillPlane(slopes.rows({height - margin.height, height}), 0);
  fillPlane(slopes.crop({0, 0, margin.width, height}), 0);
  fillPlane(slopes.crop({width - margin.width, 0, width, height}), 0);
}

// Sums of slopes and of their products, modulo the size of their types.
struct SlopeSums {
  u32 xx = 0, yy = 0, xy = 0;
  u16 x = 0, y = 0;

  friend bool operator==(const SlopeSums&, const SlopeSums&) = default;
};

// Running sums down the columns: one row enters the window and one leaves it.
inline void RowSumsSlide(const SlopeSums* entering, const SlopeSums* leaving, SlopeSums* sums,
                         int count) {
  const auto slide = [](SlopeSums sum, SlopeSums in, SlopeSums out) {
    return SlopeSums{sum.xx + in.xx - out.xx, sum.yy + in.yy - out.yy, sum.xy + in.xy - out.xy,
                     static_cast<u16>(sum.x + in.x - out.x),
                     static_cast<u16>(sum.y + in.y - out.y)};
  };
  mapRow(sums, count, slide, sums, entering, leaving);
}
inline void RowSumsAdd(const SlopeSums* entering, SlopeSums* sums, int count) {
  constexpr SlopeSums kNothing;
  for (int i = 0; i < count; ++i) RowSumsSlide(entering + i, &kNothing, sums + i, 1);
}

}  // namespace lowlux::gloaming::align
