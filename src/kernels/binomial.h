// Binomial means, with or without dropping samples, over planes of one or several interleaved
// channels:
//
//   3 taps   [1 2 1] x [1 2 1] / 16
//   5 taps   [1 4 6 4 1] x [1 4 6 4 1] / 256
//
// Each rounds once, halves up. Halving a plane of one channel is pyramidReduce.
#pragma once

#include <array>

#include "kernels/border.h"

namespace lowlux {

struct Borders {
  Border rows;     // above and below
  Border columns;  // left and right
};
inline constexpr Borders kRepeatedBorders{Border::kRepeat, Border::kRepeat};
inline constexpr Borders kMirroredBorders{Border::kMirror, Border::kMirror};

// The weighted sum of tap(0) .. tap(kTaps - 1).
template <int kTaps, typename Sum, typename Tap>
Sum binomialSum(Tap tap) {
  static_assert(kTaps == 3 || kTaps == 5);
  if constexpr (kTaps == 3) {
    return static_cast<Sum>(tap(0) + 2 * tap(1) + tap(2));
  } else {
    return static_cast<Sum>(tap(0) + 4 * (tap(1) + tap(3)) + 6 * tap(2) + tap(4));
  }
}

// Makes `width` pixels of row y. Pixel x is the mean around the source pixel (kStep x, kStep y). A
// pixel is kChannels samples, and `src.width` counts samples.
template <int kTaps, int kStep, int kChannels = 1, typename T>
void binomialRow(ConstPlane<T> src, int y, T* out, int width, Borders borders) {
  using Sum = std::conditional_t<std::is_same_v<T, u8>, u16, i32>;
  constexpr int kReach = kTaps / 2;
  constexpr int kShift = 2 * (kTaps - 1);
  constexpr int kStretch = 512;  // pixels whose column sums are held at a time

  std::array<const T*, kTaps> rows;
  for (int k = 0; k < kTaps; ++k)
    rows[k] = rowWithBorder(src, kStep * y - kReach + k, borders.rows);
  const auto columnSum = [rows](int i) {
    return binomialSum<kTaps, Sum>([&](int k) { return rows[k][i]; });
  };

  const int srcPixels = src.width / kChannels;
  for (int left = 0; left < width; left += kStretch) {
    const int count = std::min(kStretch, width - left);
    const Range needed{kStep * left - kReach, kStep * (left + count - 1) + kReach + 1};
    const Range inside{std::max(needed.begin, 0), std::min(needed.end, srcPixels)};
    const int origin = needed.begin * kChannels;

    Sum sums[(kStep * kStretch + kTaps) * kChannels];
    for (int i = inside.begin * kChannels; i < inside.end * kChannels; ++i) {
      sums[i - origin] = columnSum(i);
    }
    for (const Range outside : {Range{needed.begin, 0}, Range{srcPixels, needed.end}}) {
      for (int x = std::max(outside.begin, needed.begin); x < outside.end; ++x) {
        const int standIn = insideIndex(x, srcPixels, borders.columns);
        for (int c = 0; c < kChannels; ++c) {
          sums[x * kChannels + c - origin] = columnSum(standIn * kChannels + c);
        }
      }
    }

    T* const stretch = out + left * kChannels;
    for (int x = 0; x < count; ++x) {
      for (int c = 0; c < kChannels; ++c) {
        const Sum sum =
            binomialSum<kTaps, Sum>([&](int k) { return sums[(kStep * x + k) * kChannels + c]; });
        stretch[x * kChannels + c] = static_cast<Sum>(sum + (1 << (kShift - 1))) >> kShift;
      }
    }
  }
}

// The same for some rows of `dst`, at its whole width.
template <int kTaps, int kStep, int kChannels = 1, typename T>
void binomialRows(ConstPlane<T> src, Plane<T> dst, Range rows, Borders borders) {
  for (int y = rows.begin; y < rows.end; ++y) {
    binomialRow<kTaps, kStep, kChannels>(src, y, dst.row(y), dst.width / kChannels, borders);
  }
}

}  // namespace lowlux
