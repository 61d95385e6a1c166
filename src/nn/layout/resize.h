// Resizing, channel by channel. How an output position maps to the input differs between layers, so
// the caller gives a table for the columns and one for the rows.
#pragma once

#include <algorithm>

#include "nn/tensor.h"

namespace lowlux::nn {

// Repeats each value factor.width x factor.height times, as map(channel, value).
template <typename T, typename Map>
void enlarge(ConstTensor<T> src, Size factor, Tensor<T> dst, Map map) {
  assert(dst.shape() ==
         (Shape{src.channels, src.height * factor.height, src.width * factor.width}));
  if (dst.empty()) return;
  for (int c = 0; c < src.channels; ++c) {
    for (int y = 0; y < src.height; ++y) {
      const T* from = src.row(c, y);
      T* to = dst.row(c, y * factor.height);
      for (int x = 0; x < src.width; ++x) {
        std::fill_n(to + x * factor.width, factor.width, map(c, from[x]));
      }
      for (int k = 1; k < factor.height; ++k) std::copy_n(to, dst.width, to + k * dst.rowPitch);
    }
  }
}

// dst(c, y, x) = src(c, rows[y], columns[x]).
template <typename T>
void resizeNearest(ConstTensor<T> src, std::span<const int> columns, std::span<const int> rows,
                   Tensor<T> dst) {
  assert(dst.shape() == (Shape{src.channels, int(rows.size()), int(columns.size())}));
  for (int c = 0; c < dst.channels; ++c) {
    for (int y = 0; y < dst.height; ++y) {
      const T* from = src.row(c, rows[y]);
      std::ranges::transform(columns, dst.row(c, y), [from](int x) { return from[x]; });
    }
  }
}

// An output position between two of the input; the weight is that of the upper one.
template <typename Weight>
struct Between {
  i32 lower;
  i32 upper;
  Weight weight;
};

// The position may lie up to one step outside the `length` values.
inline Between<float> between(float position, int length) {
  const i32 index = truncateTo<i32>(position) - (position < 0);
  return {std::clamp(index, 0, length - 1), std::clamp(index + 1, 0, length - 1), position - index};
}

struct BlendFloats {
  float operator()(float a, float b, float weight) const { return a + weight * (b - a); }
};

// Weights with so many bits behind the point. Rounds down.
struct BlendIntegers {
  int bits;
  i64 operator()(i64 a, i64 b, i32 weight) const { return a + (((b - a) * weight) >> bits); }
};

// Along the rows first, then between them.
template <typename T, typename Weight, typename Blend>
T sampleBilinear(Plane<const T> src, Between<Weight> x, Between<Weight> y, Blend blend) {
  const T* top = src.row(y.lower);
  const T* bottom = src.row(y.upper);
  const auto value = blend(blend(top[x.lower], top[x.upper], x.weight),
                           blend(bottom[x.lower], bottom[x.upper], x.weight), y.weight);
  if constexpr (std::is_integral_v<T>) {
    return clampTo<T>(value);
  } else {
    return value;
  }
}

template <typename T, typename Weight, typename Blend = BlendFloats>
void resizeBilinear(ConstTensor<T> src, std::span<const Between<Weight>> columns,
                    std::span<const Between<Weight>> rows, Tensor<T> dst, Blend blend = {}) {
  assert(dst.shape() == (Shape{src.channels, int(rows.size()), int(columns.size())}));
  for (int c = 0; c < dst.channels; ++c) {
    for (int y = 0; y < dst.height; ++y) {
      T* to = dst.row(c, y);
      for (int x = 0; x < dst.width; ++x) {
        to[x] = sampleBilinear(src.plane(c), columns[x], rows[y], blend);
      }
    }
  }
}

}  // namespace lowlux::nn
