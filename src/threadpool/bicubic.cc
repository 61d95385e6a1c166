/*
 * Resizes in two passes of four taps each. The constructor works out the source index and weights
 * of each output column once; scaleRows then asks the caller's window for four horizontally
 * filtered rows and weighs them into one output row. The horizontal sums keep the scale of their
 * weights, so weighCubicRows has both passes' scales to take off.
 */
#include "threadpool/bicubic.h"

#include <bit>
#include <cmath>

namespace lowlux {
namespace {

// Exact: a distance has ten fractional bits, so its cube fits a double.
i16 keysWeight(int distance) {
  // Half way between two samples, the distances 1.5, 0.5, 0.5 and 1.5 weigh -0.0625, 0.5625,
  // 0.5625 and -0.0625, which add up to 1.
  const double t = double(distance) / kCubicPhases;
  const double weight = t <= 1 ? 1 + t * t * (1.5 * t - 2.5) : 2 + t * (t * (2.5 - 0.5 * t) - 4);
  return truncateTo<i16>(kCubicPhases * weight + 0.5);
}

void filterColumns(const BicubicScaler::Window::Rows& rows, CubicWeights w, u8* out, int width) {
  const auto [above, row, below, twoBelow] = rows;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    out[x] = weighCubicRows(w, above[x], row[x], below[x], twoBelow[x]);
  }
}

}  // namespace

CubicPosition cubicPositionOf(int i, int steps, Range stretch) {
  const float scale = float(stretch.size()) / float(steps);
  const float position = std::fma(float(i), scale, float(stretch.begin));
  const int index = truncateTo<int>(position);
  // A fraction just below 1 can round up to a full kCubicPhases. The index need not follow, since
  // the weight then falls wholly on the third tap, which is the next sample.
  return {index, truncateTo<int>((position - float(index)) * kCubicPhases + 0.5f)};
}

CubicWeights ResizeCubicWeights(int phase) {
  return {keysWeight(kCubicPhases + phase), keysWeight(phase), keysWeight(kCubicPhases - phase),
          keysWeight(2 * kCubicPhases - phase)};
}

BicubicScaler::BicubicScaler(MemoryManager* memory, ConstPlane<u8> src, const Rect& span,
                             Plane<u8> dst)
    : src_(src),
      span_(span),
      dst_(dst),
      columns_(memory, dst.width),
      weights_(memory, {dst.width, kCubicTaps}) {
  for (int x = 0; x < dst.width; ++x) {
    const CubicPosition position = cubicPositionOf(x, dst.width, {span.left, span.right});
    // filterRow reads from one sample before this index to two after it, so the cap keeps its
    // reads at or below src.width + 2.
    columns_[x] = std::min(position.index, src.width);
    const auto weights = ResizeCubicWeights(position.phase);
    for (int tap = 0; tap < kCubicTaps; ++tap) weights_.at(x, tap) = weights[tap];
  }
}

void BicubicScaler::scaleRows(Range rows, Window& window) const {
  const auto filter = [this](const u8* samples, i32* out) { filterRow(samples, out); };
  for (int y = rows.begin; y < rows.end; ++y) {
    const CubicPosition position = cubicPositionOf(y, dst_.height, {span_.top, span_.bottom});
    filterColumns(window.around(position.index, filter), ResizeCubicWeights(position.phase),
                  dst_.row(y), dst_.width);
  }
}

// A column's four taps are fetched as one word. That leaves a single scattered load for each
// column, and arithmetic that vectorises at every scale.
void BicubicScaler::filterRow(const u8* samples, i32* out) const {
  // The shifts in the last loop rely on this: the leftmost sample has to land in the lowest byte.
  static_assert(std::endian::native == std::endian::little);
  const int width = dst_.width;
  const i32* columns = columns_.data();
#pragma GCC unroll 8
  // `out` holds the raw taps first and the sums later. Each word is read before its own slot is
  // overwritten, so no second buffer is needed.
  for (int x = 0; x < width; ++x) MMemCpy(out + x, samples + columns[x] - 1, kCubicTaps);

  const ConstPlane<i16> weights = weights_;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    const u32 taps = out[x];
    i32 sum = 0;
    for (int tap = 0; tap < kCubicTaps; ++tap) sum += u8(taps >> 8 * tap) * weights.at(x, tap);
    out[x] = sum;
  }
}

}  // namespace lowlux
