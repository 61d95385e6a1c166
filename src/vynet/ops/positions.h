// Small things that the plainer kernels share.
#pragma once

#include "nn/tensor.h"
#include "nn/weighted/requantise.h"

namespace lowlux::vynet {

// dst(c, y, x) = valueAt(c, y, x).
template <typename T, typename ValueAt>
void fillPositions(nn::Tensor<T> dst, ValueAt valueAt) {
  for (int c = 0; c < dst.channels; ++c) {
    for (int y = 0; y < dst.height; ++y) {
      T* row = dst.row(c, y);
      for (int x = 0; x < dst.width; ++x) row[x] = valueAt(c, y, x);
    }
  }
}

// multiplier / 2^shift. The low six bits of the shift count.
constexpr float factorOf(i32 multiplier, u32 shift) {
  return nn::FixedScale{multiplier, static_cast<int>(shift % 64)}.toFloat();
}

}  // namespace lowlux::vynet
