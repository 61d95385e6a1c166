#include "core/fusion/guided_weights.h"

#include <utility>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "kernels/byte_pair.h"
#include "kernels/window_sums.h"

namespace lowlux {
namespace {

constexpr Window kWindow{4, 4};
constexpr int kWindowArea = kWindow.size().area();
// Luma whose variance is below this counts as flat. It also makes clamping needless: a mask
// deviates by 127.5 at most, so with a luma deviation d a slope is at most 127.5 d / (d * d + 40)
// < 10.1, and an offset at most 255 * (1 + 10.1).
constexpr float kFlatVariance = 40;
constexpr int kCoefBits = 10;
constexpr int kCoefOne = 1 << kCoefBits;
constexpr int kWindowOffsetOne = 16;

// Rows of first * second, each made in `row`.
auto productRows(ConstPlane<u8> first, ConstPlane<u8> second, u16* row) {
  return [=](int y) {
    mapRow(row, first.width, std::multiplies(), first.row(y), second.row(y));
    return row;
  };
}

// The line of each window on its own, its offset in sixteenths.
GuideCoefs fitWindows(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> mask) {
  const Size size = luma.size();
  GuideCoefs lines{{memory, size}, {memory, size}};
  const Buffer<u16> products(memory, size.width);
  WindowSums<u8, u16> lumaSums(memory, luma, kWindow), maskSums(memory, mask, kWindow);
  WindowSums<u16, i32> squareSums(memory, size, productRows(luma, luma, products.data()), kWindow);
  WindowSums<u16, i32> crossSums(memory, size, productRows(luma, mask, products.data()), kWindow);
  const OwnedPlane<float> scratch(memory, {size.width, 4});
  float* const lumaMeans = scratch.row(0);
  float* const maskMeans = scratch.row(1);
  float* const squareMeans = scratch.row(2);
  float* const slopes = scratch.row(3);

  constexpr auto kMean = [](i32 sum) { return static_cast<float>(1.0 / kWindowArea) * sum; };
  const auto slopeOf = [=](i32 crossSum, float i, float p, float ii) {
    return (kMean(crossSum) - p * i) / (ii - i * i + kFlatVariance);
  };
  const auto fixedSlope = [](float a) { return static_cast<i32>(a * kCoefOne); };
  const auto fixedOffset = [](float a, float i, float p) {
    return static_cast<i32>((p - i * a) * kWindowOffsetOne);
  };
  for (int y = 0; y < size.height; ++y) {
    lumaSums.next(lumaMeans, kMean);
    maskSums.next(maskMeans, kMean);
    squareSums.next(squareMeans, kMean);
    crossSums.next(slopes, slopeOf, lumaMeans, maskMeans, squareMeans);
    mapRow(lines.slope.row(y), size.width, fixedSlope, slopes);
    mapRow(lines.offset.row(y), size.width, fixedOffset, slopes, lumaMeans, maskMeans);
  }
  return lines;
}

template <int kScale, typename T>
void averageWindows(MemoryManager* memory, Plane<T> plane) {
  WindowSums<T, i32> sums(memory, plane, kWindow);
  for (int y = 0; y < plane.height; ++y) {
    sums.next(plane.row(y), [](i32 sum) { return sum / kWindowArea * kScale; });
  }
}

// (slope * luma + offset) / kCoefOne, rounded and clamped. The coefficients' low bytes are summed
// apart, so that everything fits 16 bits and vectors hold twice as many pixels: `low` is at most
// 255 * 256, and the bounds of GuideCoefs keep `high`, the whole sum / 256, within +-23300.
u16 weightOf(i16 slope, i32 offset, u16 luma) {
  const u16 low = (slope & 0xFF) * luma + (offset & 0xFF);
  const i16 high = (slope >> 8) * luma + (offset >> 8) + (low >> 8) + (kCoefOne / 2 >> 8);
  const i16 weight = high >> (kCoefBits - 8);
  return std::min<i16>(std::max<i16>(weight, 0), kFullWeight);
}

}  // namespace

GuideCoefs fitGuideCoefs(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> mask) {
  GuideCoefs coefs = fitWindows(memory, luma, mask);
  averageWindows<1>(memory, coefs.slope);
  averageWindows<kCoefOne / kWindowOffsetOne>(memory, coefs.offset);
  return coefs;
}

template <typename T>
void interpolateCoefRow(ConstPlane<T> coefs, int y, T* row, int width) {
  const int coarseY = y / 4;
  const int phase = y % 4;
  const T* top = coefs.clampedRow(coarseY < coefs.height - 1 ? coarseY - 1 : coarseY);
  const T* bottom = coefs.clampedRow(coarseY);
  const auto column = [=](int x) { return 4 * top[x] + phase * (bottom[x] - top[x]); };
  const auto between = [=](int x, int step) -> T {
    return (4 * column(x) + step * (column(x + 1) - column(x)) + 8) >> 4;
  };

  const int interpolated = std::min(4 * (coefs.width - 1), width);
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < interpolated / 4; ++x) {
    for (int step = 0; step < 4; ++step) row[4 * x + step] = between(x, step);
  }
  for (int x = roundDown(interpolated, 4); x < interpolated; ++x) row[x] = between(x / 4, x % 4);
  const T last = interpolated > 0 ? row[interpolated - 1] : (column(0) + 2) >> 2;
  std::fill(row + interpolated, row + width, last);
}

template void interpolateCoefRow(ConstPlane<i16>, int, i16*, int);
template void interpolateCoefRow(ConstPlane<i32>, int, i32*, int);

GuidedWeightRows::GuidedWeightRows(MemoryManager* memory, const GuideCoefs& coefs, int width)
    : coefs_(coefs),
      halfWidth_(width / 2),
      slopes_(memory, halfWidth_),
      offsets_(memory, halfWidth_) {}

void GuidedWeightRows::weigh(int y, const u8* luma, u8* weights) {
  const int halfWidth = halfWidth_;
  i16* const slopes = slopes_.data();
  i32* const offsets = offsets_.data();
  if (std::exchange(halfY_, y / 2) != y / 2) {
    interpolateCoefRow<i16>(coefs_.slope, halfY_, slopes, halfWidth);
    interpolateCoefRow<i32>(coefs_.offset, halfY_, offsets, halfWidth);
  }
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < halfWidth; ++x) {
    const auto [even, odd] = loadPair(luma, x);
    storePair(weights, x, weightOf(slopes[x], offsets[x], even),
              weightOf(slopes[x], offsets[x], odd));
  }
}

void applyGuidedWeights(MemoryManager* memory, const GuideCoefs& coefs, ConstPlane<u8> luma,
                        Plane<u8> weights) {
  parallelFor({0, weights.height}, partsFor(weights.size()), [&](Range rows) {
    GuidedWeightRows guided(memory, coefs, weights.width);
    for (int y = rows.begin; y < rows.end; ++y) guided.weigh(y, luma.row(y), weights.row(y));
  });
}

}  // namespace lowlux
