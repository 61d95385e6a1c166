/*
 * Turns a coarse mask into blend weights that follow the edges of a finer luma. For the window
 * around each coarse pixel a line from luma to mask is fitted, and the lines of neighbouring
 * windows are averaged into fixed-point slopes and offsets. These are then interpolated to half
 * the size of the weights, one row at a time, and applied to the full-size luma, two pixels to
 * each line. The fit has to be complete before any row is weighed.
 */
#include "core/fusion/guided_weights.h"

#include <utility>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "kernels/byte_pair.h"
#include "kernels/window_sums.h"

namespace lowlux {
namespace {

// From this eps on no line is steep: a mask deviates by 127.5 at most, so with a luma deviation d a
// slope is at most 127.5 d / (d * d + 40) < 10.1, and an offset at most 255 * (1 + 10.1).
constexpr float kGentleEps = 40;
// In fixed point 32 becomes 32768, one more than an i16 holds, so averageWindows narrows the mean
// with clampTo.
constexpr float kSteepestSlope = 32;
constexpr float kLargestOffset = 4096;
// Four half-size pixels, or eight pixels of the weights, to a coefficient: pixel 20 is half-size
// pixel 10, which lies 2 / 4 of the way from coefficient 2 to 3.
constexpr int kShiftToHalfSize = 2;
constexpr int kCoefBits = 10;
constexpr int kCoefOne = 1 << kCoefBits;
// Coarser than kCoefOne so that window sums fit an i32: the largest offset is 4096 * 16 = 65536,
// while in 1024ths it would be 4194304, and 512 of those overflow.
constexpr int kWindowOffsetOne = 16;

// Rows of first * second, each made in `row`.
auto productRows(ConstPlane<u8> first, ConstPlane<u8> second, u16* row) {
  // Every call overwrites the same `row`, so a row must be used up before the next is asked for.
  // The largest product, 255 * 255 = 65025, still fits a u16.
  return [=](int y) {
    mapRow(row, first.width, std::multiplies(), first.row(y), second.row(y));
    return row;
  };
}

// The line of each window on its own, its offset in sixteenths.
struct WindowLines {
  OwnedPlane<i32> slope;
  OwnedPlane<i32> offset;
};

WindowLines fitWindows(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> mask,
                       Window window, float eps) {
  const Size size = luma.size();
  WindowLines lines{{memory, size}, {memory, size}};
  Buffer<u16> products(memory, size.width);
  WindowSums<u8, i32> lumaSums(memory, luma, window), maskSums(memory, mask, window);
  WindowSums<u16, i32> squareSums(memory, size, productRows(luma, luma, products.data()), window);
  WindowSums<u16, i32> crossSums(memory, size, productRows(luma, mask, products.data()), window);
  OwnedPlane<float> scratch(memory, {size.width, 4});
  float* const lumaMeans = scratch.row(0);
  float* const maskMeans = scratch.row(1);
  float* const squareMeans = scratch.row(2);
  float* const slopes = scratch.row(3);

  const auto mean = [scale = static_cast<float>(1.0 / window.size().area())](i32 sum) {
    return scale * sum;
  };
  const auto slopeOf = [=](i32 crossSum, float i, float p, float ii) {
    // Covariance over variance plus eps. With means of 100 for luma, 64 for the mask, 6600 for
    // their product and 10100 for the square, eps 100 gives 200 / (100 + 100) = 1, and the offset
    // becomes 64 - 100 = -36. A larger eps flattens the line towards the mask's mean.
    return (mean(crossSum) - p * i) / (ii - i * i + eps);
  };
  const auto fixedSlope = [](float a) {
    return truncateTo<i32>(std::clamp(a, -kSteepestSlope, kSteepestSlope) * kCoefOne);
  };
  const auto fixedOffset = [](float a, float i, float p) {
    return truncateTo<i32>(std::clamp(p - i * a, -kLargestOffset, kLargestOffset) *
                           kWindowOffsetOne);
  };
  for (int y = 0; y < size.height; ++y) {
    lumaSums.next(lumaMeans, mean);
    maskSums.next(maskMeans, mean);
    squareSums.next(squareMeans, mean);
    // Comes last because slopeOf reads the three means of this same row.
    crossSums.next(slopes, slopeOf, lumaMeans, maskMeans, squareMeans);
    mapRow(lines.slope.row(y), size.width, fixedSlope, slopes);
    mapRow(lines.offset.row(y), size.width, fixedOffset, slopes, lumaMeans, maskMeans);
  }
  return lines;
}

// The quotient is exact in double precision, and unlike an integer one it vectorises.
template <typename T>
void averageWindows(MemoryManager* memory, ConstPlane<i32> src, Plane<T> dst, Window window,
                    int scale) {
  WindowSums<i32, i32> sums(memory, src, window);
  const auto mean = [=, area = static_cast<double>(window.size().area())](i32 sum) {
    return clampTo<T>(static_cast<i32>(sum / area) * scale);
  };
  for (int y = 0; y < src.height; ++y) sums.next(dst.row(y), mean);
}

// Inlined where the shift is a constant, which unrolls the steps between two samples. `Sum` holds a
// sample times 4^shift.
template <typename Sum, typename T>
[[gnu::always_inline]] inline void interpolateRow(ConstPlane<T> coefs, int shift, int y,
                                                  Range columns, T* row) {
  const int steps = 1 << shift;
  const int coarseY = y >> shift;
  const int phase = y & (steps - 1);
  const T* top = coefs.clampedRow(coarseY < coefs.height - 1 ? coarseY - 1 : coarseY);
  const T* bottom = coefs.clampedRow(coarseY);
  const auto column = [=](int x) {
    return Sum{steps} * top[x] + phase * (Sum{bottom[x]} - top[x]);
  };
  const auto between = [=](int x, int step) -> T {
    // Weighted by `steps` in both directions, hence the shift by twice `shift`. For shift 2,
    // columns of 100 and 200 count as 400 and 800, and step 1 gives (1600 + 400 + 8) >> 4 = 125.
    return (steps * column(x) + step * (column(x + 1) - column(x)) + steps * steps / 2) >>
           2 * shift;
  };
  const int interpolated = steps * (coefs.width - 1);
  const auto at = [=](int x) -> T {
    if (interpolated == 0) return (column(0) + steps / 2) >> shift;
    // Right of the last pair of samples the last interpolated value repeats.
    x = std::min(x, interpolated - 1);
    return between(x >> shift, x & (steps - 1));
  };

  // The samples whose steps all lie inside `columns`; the loops after this one fill the ends. With
  // 5 samples, shift 2 and columns 3 to 17, it covers 4 to 15 and leaves 3, 16 and 17.
  const Range whole{ceilDiv(columns.begin, steps), std::min(interpolated, columns.end) >> shift};
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = whole.begin; x < whole.end; ++x) {
    for (int step = 0; step < steps; ++step) row[steps * x + step] = between(x, step);
  }
  for (int x = columns.begin; x < std::min(steps * whole.begin, columns.end); ++x) row[x] = at(x);
  for (int x = std::max(steps * whole.end, columns.begin); x < columns.end; ++x) row[x] = at(x);
}

// (slope * luma + offset) / kCoefOne, rounded and clamped. The coefficients' low bytes are summed
// apart, so that everything fits 16 bits and vectors hold twice as many pixels: `low` is at most
// 255 * 256, and lines that are not steep keep `high`, the whole sum / 256, within +-23300.
u16 weightOf(i16 slope, i32 offset, u16 luma) {
  // Masking and shifting split negative numbers correctly too: -300 is -2 * 256 + 212. With offset
  // 65636 and luma 100, low is 21300 and high is -200 + 256 + 83 + 2 = 141, which gives weight 35.
  const u16 low = (slope & 0xFF) * luma + (offset & 0xFF);
  const i16 high = (slope >> 8) * luma + (offset >> 8) + (low >> 8) + (kCoefOne / 2 >> 8);
  const i16 weight = high >> (kCoefBits - 8);
  return std::min<i16>(std::max<i16>(weight, 0), kFullWeight);
}

}  // namespace

GuideCoefs fitGuideCoefs(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> mask,
                         GuideFit fit) {
  const Window window{fit.radius, fit.radius};
  WindowLines lines = fitWindows(memory, luma, mask, window, fit.eps);
  GuideCoefs coefs{{memory, luma.size()}, std::move(lines.offset), fit.eps < kGentleEps};
  averageWindows(memory, lines.slope, coefs.slope, window, 1);
  // Brings the offsets from sixteenths to the 1024ths that the slopes already have, a factor of
  // 64.
  averageWindows(memory, coefs.offset, coefs.offset, window, kCoefOne / kWindowOffsetOne);
  return coefs;
}

template <typename T>
void interpolateCoefRow(ConstPlane<T> coefs, int shift, int y, Range columns, T* row) {
  // 64 bits because the caller picks the shift: an offset of 4194304 times 4^5 no longer fits 32.
  if (shift > 0) return interpolateRow<i64>(coefs, shift, y, columns, row);
  std::copy_n(coefs.row(y) + columns.begin, columns.size(), row + columns.begin);
}

// The template's body is in this source file, so other files can link only the types instantiated
// here.
template void interpolateCoefRow(ConstPlane<i16>, int, int, Range, i16*);
template void interpolateCoefRow(ConstPlane<i32>, int, int, Range, i32*);

GuidedWeightRows::GuidedWeightRows(MemoryManager* memory, const GuideCoefs& coefs, int width)
    : coefs_(coefs),
      halfWidth_(width / 2),
      slopes_(memory, halfWidth_),
      offsets_(memory, halfWidth_) {}

void GuidedWeightRows::weigh(int y, const u8* luma, u8* weights) {
  const int halfWidth = halfWidth_;
  i16* const slopes = slopes_.data();
  i32* const offsets = offsets_.data();
  // Rows 6 and 7 share half-size row 3, so the second of them reuses the coefficients.
  if (std::exchange(halfY_, y / 2) != y / 2) {
    interpolateRow<i32, i16>(coefs_.slope, kShiftToHalfSize, halfY_, {0, halfWidth}, slopes);
    interpolateRow<i32, i32>(coefs_.offset, kShiftToHalfSize, halfY_, {0, halfWidth}, offsets);
  }
  if (coefs_.steep) {
    for (int x = 0; x < 2 * halfWidth; ++x) {
      // Steep lines could overflow the 16-bit sums of weightOf, so these are summed in 32 bits.
      const int weight = (slopes[x / 2] * luma[x] + offsets[x / 2] + kCoefOne / 2) >> kCoefBits;
      weights[x] = static_cast<u8>(std::clamp<int>(weight, 0, kFullWeight));
    }
    return;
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
    // One for each band, as it keeps scratch rows and the current half-size row between calls.
    GuidedWeightRows guided(memory, coefs, weights.width);
    for (int y = rows.begin; y < rows.end; ++y) guided.weigh(y, luma.row(y), weights.row(y));
  });
}

}  // namespace lowlux
