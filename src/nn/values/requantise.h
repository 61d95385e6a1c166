// From the sums of a quantised layer back to bytes.
#pragma once

#include <cassert>

#include "base/numbers.h"

namespace lowlux::nn {

// The factor multiplier / 2^shift.
struct FixedScale {
  i32 multiplier = 1;
  int shift = 0;  // 0 .. 63

  // To the nearest integer, halves upwards. Exact for values of up to 32 bits and a sign.
  constexpr i64 times(i64 value) const {
    assert(0 <= shift && shift < 64);
    constexpr i64 kLargest = std::numeric_limits<u32>::max();
    const i64 product = std::clamp(value, -kLargest, kLargest) * multiplier;
    return shift == 0 ? product : ((product >> (shift - 1)) + 1) >> 1;
  }

  constexpr float toFloat() const {
    return static_cast<float>(multiplier) / static_cast<float>(u64{1} << shift);
  }
};

// zeroPoint + scale * value, rounded with halves upwards and clamped.
constexpr u8 requantise(i64 value, FixedScale scale, u8 zeroPoint) {
  return clampTo<u8>(scale.times(value) + zeroPoint);
}
constexpr u8 requantise(float value, float scale, u8 zeroPoint) {
  return truncateTo<u8>((zeroPoint + 0.5f) + scale * value);
}

}  // namespace lowlux::nn
