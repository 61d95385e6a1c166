#pragma once

#include <bit>

#include "base/numbers.h"

namespace lowlux {

// The generator x <- 48271 x mod (2^31 - 1), seeded with 1. It is written out, with its way of
// drawing, because standard libraries differ in their distributions, and dither must be the same
// everywhere.
class MinimalStandardRandom {
 public:
  // 1 .. 2^31 - 2
  constexpr u32 next() {
    // 2^31 leaves the remainder 1, so the product's high bits fold onto its low ones.
    const u64 product = u64{state_} * kMultiplier;
    const u32 folded = static_cast<u32>((product & kModulus) + (product >> 31));
    state_ = folded >= kModulus ? folded - kModulus : folded;
    return state_;
  }

  // Uniform over 0 .. kCount - 1: the outputs of the last, incomplete cycle are drawn again.
  template <u32 kCount>
  constexpr u32 below() {
    static_assert(kCount > 2 && std::has_single_bit(kCount));
    constexpr u32 kWholeCycles = roundDown(kModulus - 1, kCount);
    u32 draw = next() - 1;
    while (draw >= kWholeCycles) draw = next() - 1;
    return draw % kCount;
  }

 private:
  static constexpr u32 kMultiplier = 48271;
  static constexpr u32 kModulus = 0x7fffffff;

  u32 state_ = 1;
};

}  // namespace lowlux
