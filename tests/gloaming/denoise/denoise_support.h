#pragma once

#include "support/planes.h"

namespace lowlux::test {

// The plane of that size which fill(plane) writes.
template <typename T = u8, typename Fill>
OwnedPlane<T> madeBy(Size size, Fill fill) {
  OwnedPlane<T> plane = flatPlane<T>(size, 99, 5);
  fill(plane.view());
  return plane;
}

// Flat fields with noise of up to 7 levels either way, and steps of 60 between them.
template <typename T = u8>
OwnedPlane<T> noisyFields(Size size, u32 seed = 1) {
  constexpr int kScale = sizeof(T) == 1 ? 1 : 4;
  Random random(seed);
  return drawPlane<T>(size, [&](int x, int y) {
    return kScale * (60 + (x / 19 + y / 23) % 3 * 60) + random.between(-7 * kScale, 7 * kScale);
  });
}

}  // namespace lowlux::test
