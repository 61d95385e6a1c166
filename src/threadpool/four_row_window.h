#pragma once

#include <algorithm>
#include <array>

#include "base/owned_plane.h"
#include "kernels/border.h"

namespace lowlux {

// What a separable four-tap filter sees on its way down a plane: four source rows, each filtered
// horizontally once into `width` values of type T. The plane's edges repeat outward.
template <typename T>
class FourRowWindow {
 public:
  using Rows = std::array<const T*, 4>;

  FourRowWindow(MemoryManager* memory, ConstPlane<u8> src, int width)
      : src_(src), padded_(memory, kPadLeft + src.width + kPadRight), ring_(memory, {width, 4}) {}

  // The rows y - 1 .. y + 2; y never decreases from call to call. New rows are made by
  // filterRow(samples, out), which may read samples[-1] .. samples[source width + 2].
  template <typename FilterRow>
  Rows around(int y, FilterRow filterRow) {
    for (int row = std::max(nextRow_, y - 1); row <= y + 2; ++row) {
      filterRow(paddedRow(row), slot(row));
    }
    nextRow_ = y + 3;
    return {slot(y - 1), slot(y), slot(y + 1), slot(y + 2)};
  }

 private:
  static constexpr int kPadLeft = 1;
  static constexpr int kPadRight = 3;

  T* slot(int y) { return ring_.row(y & 3); }

  const u8* paddedRow(int y) {
    u8* samples = padded_.data() + kPadLeft;
    std::copy_n(src_.clampedRow(y), src_.width, samples);
    extendRow(samples, src_.width, kPadLeft, kPadRight, Border::kRepeat);
    return samples;
  }

  ConstPlane<u8> src_;
  Buffer<u8> padded_;
  OwnedPlane<T> ring_;
  int nextRow_ = -1;
};

}  // namespace lowlux
