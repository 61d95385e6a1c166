// Bilinear samples at positions in Q8, that is in 1/256 of a pixel. A mix of four samples comes out
// in Q16 and unrounded; the caller's `finish` turns it into what is stored. A pixel is kChannels
// samples, which share their weights.
#pragma once

#include <cassert>
#include <type_traits>

#include "base/plane.h"

namespace lowlux::gloaming {

inline constexpr int kQ8One = 256;

// a for fraction 0, b for fraction 256; in Q8.
constexpr u32 mixQ8(u32 a, u32 b, u32 fraction) { return (kQ8One - fraction) * a + fraction * b; }

// Drops kShift bits of a mix, rounding halves up, and limits it to kHighest.
template <int kShift, u32 kHighest>
struct RoundMix {
  constexpr u32 operator()(u32 mix) const {
    return std::min((mix + (1u << (kShift - 1))) >> kShift, kHighest);
  }
};

// A position along one axis: between pixels `index` and `index + 1`.
struct AxisPosition {
  int index;
  u32 fraction;
};

// Positions beyond either end take the end pixel. There are at least two pixels.
constexpr AxisPosition clampedPosition(i32 position, int pixels) {
  if (position < 0) return {0, 0};
  if (position >> 8 >= pixels - 1) return {pixels - 2, kQ8One};
  return {position >> 8, static_cast<u32>(position & 255)};
}

template <typename T>
u32 bilinearMix(Plane<const T> plane, AxisPosition x, AxisPosition y, int channels = 1,
                int channel = 0) {
  const T* upper = plane.row(y.index) + x.index * channels + channel;
  const T* lower = upper + plane.pitch;
  return mixQ8(mixQ8(upper[0], upper[channels], x.fraction),
               mixQ8(lower[0], lower[channels], x.fraction), y.fraction);
}

// Fills a square of kSide pixels at `out` from the square whose corner lies at `position`. That
// square, with one more column and row, must lie inside the plane.
template <int kSide, int kChannels, typename T, typename Out, typename Finish>
void sampleShiftedSquare(Plane<const T> plane, Point<i32> position, Out* out, int outPitch,
                         Finish finish) {
  using RowMix = std::conditional_t<sizeof(T) == 1, u16, u32>;
  constexpr int kSamples = kSide * kChannels;
  const int left = (position.x >> 8) * kChannels;
  const int top = position.y >> 8;
  assert(Rect::at({left, top}, {kSamples + kChannels, kSide + 1}).liesIn(plane.size()));
  const RowMix fx = position.x & 255;
  const RowMix restX = kQ8One - fx;
  const RowMix fy = position.y & 255;
  const RowMix restY = kQ8One - fy;

  RowMix mixes[(kSide + 1) * kSamples];
  for (int y = 0; y <= kSide; ++y) {
    const T* row = plane.row(top + y) + left;
    for (int x = 0; x < kSamples; ++x) {
      mixes[y * kSamples + x] = static_cast<RowMix>(restX * row[x] + fx * row[x + kChannels]);
    }
  }
  Out square[kSide * kSamples];
  for (int i = 0; i < kSide * kSamples; ++i) {
    square[i] = static_cast<Out>(finish(u32{restY} * mixes[i] + u32{fy} * mixes[i + kSamples]));
  }
  for (int y = 0; y < kSide; ++y) std::copy_n(square + y * kSamples, kSamples, out + y * outPitch);
}

}  // namespace lowlux::gloaming
