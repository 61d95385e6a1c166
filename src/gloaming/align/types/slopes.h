// The slopes of images, and their sums, as the trackers and the dense flow take them.
#pragma once

#include <span>

#include "kernels/slopes.h"

namespace lowlux::gloaming::align {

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
