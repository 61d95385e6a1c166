/*
 * Pools each channel on its own, over windows or over the whole plane. The windowed form loads a
 * range of rows into a band and combines one tap after another into a scratch buffer, for all
 * positions at once, then copies the real columns out. The global forms fold a plane into one
 * value.
 */
#include "nn/windows/pooling.h"

#include <array>
#include <functional>
#include <numeric>

#include "nn/values/lane_sum.h"
#include "nn/windows/window_band.h"

namespace lowlux::nn {
namespace {

// Gives b when the values are equal or either is a NaN, so the order of the arguments matters.
constexpr auto kLarger = [](auto a, auto b) { return a > b ? a : b; };

template <typename T, typename Result, typename Combine>
void pool(ConstTensor<T> src, const Window& window, Outside<T> outside, Combine combine,
          Tensor<Result> dst) {
  assert(src.channels == dst.channels);
  if (dst.empty()) return;
  WindowBand<T> band(1, window, dst.size());
  // Holds Result, not T, so that bytes are widened before they are added.
  std::vector<Result> results(i64{band.rows()} * band.pitch());
  for (int c = 0; c < dst.channels; ++c) {
    for (int top = 0; top < dst.height; top += band.rows()) {
      const Range rows{top, std::min(top + band.rows(), dst.height)};
      band.load(src.channel(c), outside, rows);
      // The last range may be shorter: 10 rows with a band of 4 go as 4, 4 and 2.
      const auto end = results.begin() + i64{rows.size()} * band.pitch();
      // Tap 0 lies at offset 0 of the band. Starting from its values spares a neutral start value,
      // but the window must have at least one tap.
      std::copy_n(band.data(), end - results.begin(), results.begin());
      for (const i64 tap : band.taps().subspan(1)) {
        std::transform(results.begin(), end, band.data() + tap, results.begin(), combine);
      }
      // Drops the columns between the output's width and the pitch, which were combined too but
      // mean nothing.
      copyPlane(Plane<Result>(results.data(), dst.width, rows.size(), band.pitch()),
                dst.plane(c).rows(rows));
    }
  }
}

template <typename T, typename Result, typename Combine>
Result fold(Plane<const T> plane, Result result, Combine combine) {
  for (int y = 0; y < plane.height; ++y) {
    // Going row by row skips any gaps between rows. The type of `result` is the type of the
    // running sum.
    result = std::accumulate(plane.row(y), plane.row(y) + plane.width, result, combine);
  }
  return result;
}

template <typename T>
void largestOfPlanes(ConstTensor<T> src, Tensor<T> dst) {
  assert(src.channels == dst.channels && !src.empty());
  for (int c = 0; c < src.channels; ++c) {
    // Starts at the plane's own first value, hence the demand that `src` is not empty.
    dst.at(c, 0, 0) = fold(src.plane(c), src.at(c, 0, 0), kLarger);
  }
}

}  // namespace

void maxPool(ConstTensor<float> src, const Window& window, Outside<float> outside,
             Tensor<float> dst) {
  pool(src, window, outside, kLarger, dst);
}

void maxPool(ConstTensor<u8> src, const Window& window, Outside<u8> outside, Tensor<u8> dst) {
  pool(src, window, outside, kLarger, dst);
}

void sumPool(ConstTensor<float> src, const Window& window, Outside<float> outside,
             Tensor<float> dst) {
  pool(src, window, outside, std::plus(), dst);
}

void sumPool(ConstTensor<u8> src, const Window& window, Outside<u8> outside, Tensor<i64> dst) {
  // std::plus() without a type adds an i64 and a byte as i64, so the sums do not wrap at 255.
  pool(src, window, outside, std::plus(), dst);
}

void globalMaximum(ConstTensor<float> src, Tensor<float> dst) { largestOfPlanes(src, dst); }

void globalMaximum(ConstTensor<u8> src, Tensor<u8> dst) { largestOfPlanes(src, dst); }

void globalAverage(ConstTensor<float> src, SumOrder order, Tensor<float> dst) {
  assert(src.channels == dst.channels && !src.empty());
  for (int c = 0; c < src.channels; ++c) {
    const float sum = order == SumOrder::kFourLanes ? sumInFourLanes(src.values(c))
                                                    : fold(src.plane(c), 0.0f, std::plus());
    dst.at(c, 0, 0) = sum / static_cast<float>(src.size().area());
  }
}

void globalAverage(ConstTensor<u8> src, Tensor<u8> dst) {
  assert(src.channels == dst.channels && !src.empty());
  for (int c = 0; c < src.channels; ++c) {
    // The bytes are added exactly as i64, and floats come in only for the division.
    const auto sum = static_cast<float>(fold(src.plane(c), i64{0}, std::plus()));
    dst.at(c, 0, 0) = roundTo<u8>(sum / static_cast<float>(src.size().area()));
  }
}

}  // namespace lowlux::nn
