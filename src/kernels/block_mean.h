// Means over blocks that tile a plane.
#pragma once

#include <algorithm>
#include <array>

#include "base/plane.h"

namespace lowlux {

// Makes `width` pixels of row y, each sample as formula(sum over a block of kSide x kSide pixels).
// A pixel is kChannels samples. Rows below `src` repeat its last one.
template <int kSide, int kChannels = 1, typename T, typename Out, typename Formula>
void blockSumRow(Plane<const T> src, int y, Out* out, int width, Formula formula) {
  using Sum = std::conditional_t<std::is_same_v<T, u8>, u16, i32>;
  constexpr int kStretch = 256;  // pixels whose column sums are held at a time
  constexpr int kBlockSamples = kSide * kChannels;

  for (int left = 0; left < width; left += kStretch) {
    const int count = std::min(kStretch, width - left);
    std::array<const T*, kSide> rows;
    for (int k = 0; k < kSide; ++k) rows[k] = src.clampedRow(kSide * y + k) + left * kBlockSamples;

    Sum columns[kStretch * kBlockSamples];
    for (int i = 0; i < count * kBlockSamples; ++i) {
      Sum sum = 0;
      for (const T* row : rows) sum += row[i];
      columns[i] = sum;
    }
    for (int x = 0; x < count; ++x) {
      for (int c = 0; c < kChannels; ++c) {
        Sum sum = 0;
        for (int k = 0; k < kSide; ++k) sum += columns[x * kBlockSamples + k * kChannels + c];
        out[(left + x) * kChannels + c] = static_cast<Out>(formula(sum));
      }
    }
  }
}

// Some rows of `dst` as the means of blocks, halves up.
template <int kSide, int kChannels = 1, typename T>
void blockMeanRows(ConstPlane<T> src, Plane<T> dst, Range rows) {
  static_assert(kSide == 2 || kSide == 4);
  constexpr int kShift = kSide;  // log2 of the block's area
  for (int y = rows.begin; y < rows.end; ++y) {
    blockSumRow<kSide, kChannels>(src, y, dst.row(y), dst.width / kChannels,
                                  [](auto sum) { return (sum + (1 << (kShift - 1))) >> kShift; });
  }
}

}  // namespace lowlux
