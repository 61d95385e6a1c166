#include "threadpool/bicubic.h"

#include <bit>
#include <cmath>

namespace lowlux {
namespace {

// Exact: a distance has ten fractional bits, so its cube fits a double.
i16 keysWeight(int distance) {
  const double t = double(distance) / kCubicPhases;
  const double weight = t <= 1 ? 1 + t * t * (1.5 * t - 2.5) : 2 + t * (t * (2.5 - 0.5 * t) - 4);
  return truncateTo<i16>(kCubicPhases * weight + 0.5);
}

void filterColumns(const BicubicScaler::Window::Rows& rows, CubicWeights w, u8* out, int width) {
  const auto weigh = [w](i32 a, i32 b, i32 c, i32 d) { return weighCubicRows(w, a, b, c, d); };
  mapRow(out, width, weigh, rows[0], rows[1], rows[2], rows[3]);
}

}  // namespace

CubicPosition cubicPositionOf(int i, int steps, Range stretch) {
  const float scale = float(stretch.size()) / float(steps);
  const float position = std::fma(float(i), scale, float(stretch.begin));
  const int index = truncateTo<int>(position);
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
  static_assert(std::endian::native == std::endian::little);
  const int width = dst_.width;
  const i32* columns = columns_.data();
#pragma GCC unroll 8
  for (int x = 0; x < width; ++x) MMemCpy(out + x, samples + columns[x] - 1, kCubicTaps);

  const auto weigh = [](u32 taps, i16 w0, i16 w1, i16 w2, i16 w3) {
    return u8(taps) * w0 + u8(taps >> 8) * w1 + u8(taps >> 16) * w2 + u8(taps >> 24) * w3;
  };
  mapRow(out, width, weigh, out, weights_.row(0), weights_.row(1), weights_.row(2),
         weights_.row(3));
}

}  // namespace lowlux
