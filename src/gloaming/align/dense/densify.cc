#include <cstdlib>

#include "gloaming/align/dense/dense_level.h"

namespace lowlux::gloaming::align {
namespace {

// Cells are worked out at their largest; a shorter stride stores only its part.
constexpr int kCell = kPatchStride;
constexpr int kCellArea = kCell * kCell;
using CellPixels = std::array<u8, kCellArea>;

// Unrolled, a loop this short would not be vectorised.
template <typename Visit>
[[gnu::always_inline]] inline void forCellPixels(Visit visit) {
#pragma GCC unroll 1
  for (int k = 0; k < kCellArea; ++k) visit(k);
}

// 256 / difference, at most 255. Vectors divide faster than they look up.
constexpr i32 weightOf(u8 difference) {
  return std::min(static_cast<i32>(256.f / std::max<u8>(difference, 1)), 255);
}

// By the sum of a pixel's weights.
constexpr auto kNorms = BuildReciprocalTable<1024>(16);

constexpr i32 fractionQ9(i32 position) { return (position & (kOnePixel - 1)) >> 5; }

constexpr u8 interpolated(int a, int b, int c, int d, Point<i32> fraction) {
  const int upper = (512 - fraction.x) * a + fraction.x * b;
  const int lower = (512 - fraction.x) * c + fraction.x * d;
  return static_cast<u8>((upper * (512 - fraction.y) + lower * fraction.y + (1 << 17)) >> 18);
}

CellPixels cellAt(ConstPlane<u8> image, int left, int top) {
  CellPixels pixels;
  for (int y = 0; y < kCell; ++y) std::memcpy(&pixels[y * kCell], &image.at(left, top + y), kCell);
  return pixels;
}

// What the frame shows of a cell whose first pixel lies at `at`, in Q14. Positions stay inside.
CellPixels warpedCell(ConstPlane<u8> frame, FixedFlow at) {
  const FixedFlow last{(frame.width - 1) * kOnePixel - 1, (frame.height - 1) * kOnePixel - 1};
  constexpr i32 kExtent = (kCell - 1) * kOnePixel;
  CellPixels pixels;
  if (at.x >= 0 && at.y >= 0 && at.x + kExtent <= last.x && at.y + kExtent <= last.y) {
    const int x = at.x >> kFlowBits, y = at.y >> kFlowBits;
    const Point<i32> fraction{fractionQ9(at.x), fractionQ9(at.y)};
    const CellPixels a = cellAt(frame, x, y), b = cellAt(frame, x + 1, y);
    const CellPixels c = cellAt(frame, x, y + 1), d = cellAt(frame, x + 1, y + 1);
    forCellPixels([&](int k) { pixels[k] = interpolated(a[k], b[k], c[k], d[k], fraction); });
    return pixels;
  }
  for (int i = 0; i < kCellArea; ++i) {
    const i32 x = std::clamp(at.x + i % kCell * kOnePixel, 0, last.x);
    const i32 y = std::clamp(at.y + i / kCell * kOnePixel, 0, last.y);
    const u8* const upper = &frame.at(x >> kFlowBits, y >> kFlowBits);
    const u8* const lower = upper + frame.pitch;
    pixels[i] =
        interpolated(upper[0], upper[1], lower[0], lower[1], {fractionQ9(x), fractionQ9(y)});
  }
  return pixels;
}

// A cell lies under its own patch and under those to the left of it and above it.
void densifyCell(const FlowLevel& level, Point<int> cell) {
  const int stride = level.reference.stride;
  const Point<int> corner = cell * stride;
  const CellPixels reference = cellAt(level.reference.image, corner.x, corner.y);
  std::array<i32, kCellArea> weightSums{};
  std::array<i64, kCellArea> sumsX{}, sumsY{};
  for (int i = std::max(cell.y - 1, 0); i <= cell.y; ++i) {
    for (int j = std::max(cell.x - 1, 0); j <= cell.x; ++j) {
      const FixedFlow flow = level.patchFlow.at(j, i);
      const CellPixels warped = warpedCell(level.frame, corner * kOnePixel + flow);
      forCellPixels([&](int k) {
        const i32 weight = weightOf(absoluteDifference(warped[k], reference[k]));
        weightSums[k] += weight;
        sumsX[k] += i64{weight} * flow.x;
        sumsY[k] += i64{weight} * flow.y;
      });
    }
  }
  for (int y = 0; y < stride; ++y) {
    FixedFlow* const row = &level.pixelFlow.at(corner.x, corner.y + y);
    for (int x = 0; x < stride; ++x) {
      const int k = y * kCell + x;
      const auto mean = [norm = kNorms[weightSums[k]]](i64 sum) {
        return static_cast<i32>((norm * sum + (1 << 15)) >> 16);
      };
      row[x] = {mean(sumsX[k]), mean(sumsY[k])};
    }
  }
}

}  // namespace

void DensifyCells(const FlowLevel& level, const ActivePatches& active, Range entries) {
  for (int entry = entries.begin; entry < entries.end; ++entry) densifyCell(level, active[entry]);
}

void Densify(const FlowLevel& level, const ActivePatches& active) {
  forPatchBands(active.size(), [&](Range band) { DensifyCells(level, active, band); });
}

}  // namespace lowlux::gloaming::align
