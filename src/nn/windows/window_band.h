#pragma once

#include <new>
#include <vector>

#include "nn/layout/border.h"

namespace lowlux::nn {

// The input of some rows of a windowed layer, laid out so that border, stride and dilation vanish:
// tap t of the window at (x, y) is data()[taps()[t] + y * pitch() + x]. Loops can then run over all
// positions as one long row, however narrow the planes. Columns from the output's width to pitch(),
// and kOverrun positions after the last row, may be read but mean nothing.
//
// To that end each plane is split by the remainders of its rows and columns modulo the stride:
//
//     a b a b a        a a a   b b .   c c c   d d .
//     c d c d c   ->   a a a   b b .   . . .   . . .
//     a b a b a
template <typename T>
class WindowBand {
 public:
  static constexpr int kOverrun = 64;

  // Throws std::bad_alloc, also for a window that reaches beyond all planes that could exist.
  WindowBand(int channels, const Window& window, Size positions)
      : window_(window),
        phases_{std::min(window.stride.width, window.reach().width),
                std::min(window.stride.height, window.reach().height)},
        pitch_(
            clampTo<int>(i64{positions.width} + (window.reach().width - 1) / window.stride.width)),
        extraRows_((window.reach().height - 1) / window.stride.height) {
    const i64 valuesInRow = countOf({channels, phases_.width, phases_.height, pitch_});
    const i64 rowsThatFit = kValuesInCache / std::max<i64>(valuesInRow, 1);
    rows_ = std::min<i64>(std::max(rowsThatFit, kFewestRows), positions.height);
    const i64 storedRows = i64{rows_} + extraRows_;
    planePitch_ = storedRows * pitch_;
    values_.resize(countOf({valuesInRow, storedRows}) + pitch_ + kOverrun);
    listTaps(channels);
  }

  // The most rows of positions that it holds at a time.
  int rows() const { return rows_; }
  int pitch() const { return pitch_; }
  const T* data() const { return values_.data(); }
  // By channel, then kernel row, then kernel column.
  std::span<const i64> taps() const { return taps_; }

  void load(ConstTensor<T> src, Outside<T> outside, Range rows) {
    assert(rows.size() <= rows_ && src.height > 0 && src.width > 0);
    T* phase = values_.data();
    for (int c = 0; c < src.channels; ++c) {
      for (int py = 0; py < phases_.height; ++py) {
        for (int px = 0; px < phases_.width; ++px, phase += planePitch_) {
          const Point<i64> first{i64{px} - window_.pads.left,
                                 i64{rows.begin} * window_.stride.height + py - window_.pads.top};
          gather(src.plane(c), first, outside, {phase, pitch_, rows.size() + extraRows_, pitch_});
        }
      }
    }
  }

 private:
  static constexpr i64 kValuesInCache = 16 * 1024;
  static constexpr i64 kFewestRows = 4;
  static constexpr i64 kMostValues = 1 << 30;

  static i64 countOf(std::initializer_list<i64> factors) {
    i64 count = 1;
    for (const i64 factor : factors) {
      if (factor > kMostValues / std::max<i64>(count, 1)) throw std::bad_alloc();
      count *= factor;
    }
    return count;
  }

  void listTaps(int channels) {
    const auto [strideX, strideY] = window_.stride;
    taps_.reserve(channels * window_.kernel.area());
    for (i64 c = 0; c < channels; ++c) {
      for (int ky = 0; ky < window_.kernel.height; ++ky) {
        for (int kx = 0; kx < window_.kernel.width; ++kx) {
          const int x = kx * window_.dilation.width;
          const int y = ky * window_.dilation.height;
          const i64 phase = (c * phases_.height + y % strideY) * phases_.width + x % strideX;
          taps_.push_back(phase * planePitch_ + i64{y / strideY} * pitch_ + x / strideX);
        }
      }
    }
  }

  // dst(x, y) = src(first + (x, y) * stride)
  void gather(ConstPlane<T> src, Point<i64> first, Outside<T> outside, Plane<T> dst) const {
    const int step = window_.stride.width;
    const Range inside = stepsInside(first.x, step, dst.width, src.width);
    const bool repeat = outside.border == Border::kRepeat;
    for (int y = 0; y < dst.height; ++y) {
      const i64 srcY = first.y + i64{y} * window_.stride.height;
      const int nearestY = std::clamp<i64>(srcY, 0, src.height - 1);
      T* to = dst.row(y);
      if (nearestY != srcY && !repeat) {
        std::fill_n(to, dst.width, outside.value);
        continue;
      }
      const T* from = src.row(nearestY);
      std::fill(to, to + inside.begin, repeat ? from[0] : outside.value);
      std::fill(to + inside.end, to + dst.width, repeat ? from[src.width - 1] : outside.value);
      if (inside.size() > 0) {
        copyEvery(step, from + (first.x + i64{inside.begin} * step), inside.size(),
                  to + inside.begin);
      }
    }
  }

  // The common steps are spelt out so that they vectorise.
  static void copyEvery(i64 step, const T* __restrict from, int count, T* __restrict to) {
    if (step == 1) {
      std::copy_n(from, count, to);
    } else if (step == 2) {
      for (int x = 0; x < count; ++x) to[x] = from[2 * x];
    } else {
      for (int x = 0; x < count; ++x) to[x] = from[step * x];
    }
  }

  Window window_;
  Size phases_;
  int pitch_;
  int extraRows_;
  int rows_ = 0;
  i64 planePitch_ = 0;
  std::vector<T> values_;
  std::vector<i64> taps_;
};

}  // namespace lowlux::nn
