// Arithmetic on masks of one size. Each operation changes its first plane.
#pragma once

#include <algorithm>

#include "base/plane_ops.h"

namespace lowlux {

// min(mask + other, 255)
inline void addMask(Plane<u8> mask, ConstPlane<u8> other) {
  mapSamples(
      mask, [](u8 a, u8 b) { return a + std::min<u8>(b, 255 - a); }, mask, other);
}

// max(mask - other, 0)
inline void subtractMask(Plane<u8> mask, ConstPlane<u8> other) {
  mapSamples(
      mask, [](u8 a, u8 b) { return a - std::min(a, b); }, mask, other);
}

// max(mask, other)
inline void uniteMask(Plane<u8> mask, ConstPlane<u8> other) {
  mapSamples(
      mask, [](u8 a, u8 b) { return std::max(a, b); }, mask, other);
}

// Halves the values, not the size. Rounds up, so that a full mask becomes the full weight, 128.
inline void halvePlane(Plane<u8> mask) {
  mapSamples(
      mask, [](u8 a) { return (a + 1) >> 1; }, mask);
}

// Softens a mask's rim: where `mask` is set and `core` is not, it takes any value of `ramp` but 0.
inline void mergeMask(Plane<u8> mask, ConstPlane<u8> core, ConstPlane<u8> ramp) {
  mapSamples(
      mask, [](u8 a, u8 b, u8 c) { return a != 0 && b == 0 && c != 0 ? c : a; }, mask, core, ramp);
}

}  // namespace lowlux
