#pragma once

#include <algorithm>
#include <bit>

#include "base/owned_plane.h"
#include "kernels/border.h"

namespace lowlux {

// Reduces each window of 2 * radius + 1 samples along a row to one value. Beyond its ends the row
// repeats its first and last sample. Holds the scratch for rows of one width.
template <typename T>
class RowWindows {
 public:
  RowWindows(MemoryManager* memory, int width, int radius)
      : width_(width),
        radius_(radius),
        scratch_(memory, {roundUp(width + 2 * radius, kSamplesPerLine), 3}) {}

  // For an operation whose order does not matter: an integer sum, a minimum, a maximum. Each pass
  // doubles the window, so there are few of them, and unlike a running sum they vectorise.
  template <typename Sample, typename Combine>
  void fold(const Sample* row, T* out, Combine combine) {
    const T* samples = pad(row);
    const unsigned side = 2 * radius_ + 1;
    if (side == 1) std::copy_n(samples, width_, out);

    const auto combineThree = [=](T a, T b, T c) { return combine(combine(a, b), c); };
    const T* halves = samples;
    for (int passesLeft = std::bit_width(side) - 2; passesLeft >= 0; --passesLeft) {
      const int length = side >> passesLeft;
      const int count = width_ + side - length;
      T* windows = passesLeft == 0 ? out : scratch_.row(1 + passesLeft % 2);
      if (length % 2 == 0) {
        mapRow(windows, count, combine, halves, halves + length / 2);
      } else {
        mapRow(windows, count, combineThree, halves, halves + length / 2, samples + length - 1);
      }
      halves = windows;
    }
  }

  // A running sum from left to right, for floats, where the order is part of the result.
  template <typename Sample>
  void slideSum(const Sample* row, T* out) {
    const T* leaving = pad(row);
    const T* entering = leaving + 2 * radius_ + 1;
    T sum = static_cast<T>(radius_ + 1) * leaving[0];
    for (int x = 1; x <= radius_; ++x) sum += leaving[radius_ + x];
    out[0] = sum;
    for (int x = 1; x < width_; ++x) out[x] = sum += entering[x - 1] - leaving[x - 1];
  }

 private:
  static constexpr int kSamplesPerLine = kMemoryAlignment / sizeof(T);

  template <typename Sample>
  const T* pad(const Sample* row) {
    T* padded = scratch_.row(0);
    std::copy_n(row, width_, padded + radius_);
    extendRow(padded + radius_, width_, radius_, radius_, Border::kRepeat);
    return padded;
  }

  int width_;
  int radius_;
  OwnedPlane<T> scratch_;
};

}  // namespace lowlux
