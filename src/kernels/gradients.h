#pragma once

#include <algorithm>
#include <cstdlib>

#include "base/owned_plane.h"

namespace lowlux {

struct Gradients {
  OwnedPlane<i8> x;
  OwnedPlane<i8> y;
};

// The 3 x 3 Sobel sums divided by 8, rounded down. Edges repeat.
Gradients sobelGradients(MemoryManager* memory, ConstPlane<u8> plane);

// The sums, or the means, of gx gx, gx gy and gy gy over a window.
struct StructureTensor {
  i32 xx = 0;
  i32 xy = 0;
  i32 yy = 0;

  // Twice the smaller eigenvalue, large only where there is texture in every direction. The root
  // is approximated by two lines, so the result may be negative. Entries below 2^21.
  i32 cornerness() const {
    const i32 m = std::max(std::abs(xx - yy), std::abs(2 * xy));
    const i32 n = std::min(std::abs(xx - yy), std::abs(2 * xy));
    const i32 root = m * 53 < n * 128 ? (m * 217 + n * 145 + 255) >> 8 : m + ((n * 51 + 255) >> 8);
    return xx + yy - root;
  }
};

}  // namespace lowlux
