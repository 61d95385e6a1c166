// Exact medians over crosses: the centre and the samples at some distances in all four directions.
#pragma once

#include <algorithm>
#include <array>

#include "base/memory/buffer.h"
#include "kernels/border.h"
#include "kernels/median.h"

namespace lowlux::gloaming {

template <typename T>
T medianOf(T a, T b, T c, T d, T e) {
  return middleOf(greaterOf(lesserOf(a, b), lesserOf(c, d)),
                  lesserOf(greaterOf(a, b), greaterOf(c, d)), e);
}

// The order of the nine does not matter.
template <typename T>
[[gnu::always_inline]] inline T medianOf(T a, T b, T c, T d, T e, T f, T g, T h, T i) {
  const T rows[3][3] = {{a, b, c}, {d, e, f}, {g, h, i}};
  return medianOfNine(rows[0], rows[1], rows[2], 0, 1, 2);
}

template <typename T, typename... More>
requires(sizeof...(More) > 8) T medianOf(T first, More... more) {
  std::array values{first, more...};
  const auto median = values.begin() + values.size() / 2;
  std::nth_element(values.begin(), median, values.end());
  return *median;
}

// Filters `rows` of `src` into those of `dst`, which is another plane. kDistances rise; a pixel is
// kChannels samples. `columns` is the rule left and right of the plane, and rowAt(y, dy) the row
// inside it that stands for the one `dy` below row y.
template <int kChannels, int... kDistances, typename T, typename RowAt>
void crossMedianRows(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Range rows,
                     Border columns, RowAt rowAt) {
  constexpr int kReach = std::max({kDistances...});
  const auto median = [](auto... cross) { return medianOf(cross...); };
  Buffer<T> padded(memory, src.width + 2 * kReach * kChannels);
  T* centre = padded.data() + kReach * kChannels;
  for (int y = rows.begin; y < rows.end; ++y) {
    std::copy_n(src.row(y), src.width, centre);
    extendRow<kChannels>(centre, src.width / kChannels, kReach, kReach, columns);
    mapRow(dst.row(y), src.width, median, centre, centre - kDistances * kChannels...,
           centre + kDistances * kChannels..., src.row(rowAt(y, -kDistances))...,
           src.row(rowAt(y, kDistances))...);
  }
}

}  // namespace lowlux::gloaming
