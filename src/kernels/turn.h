// Quarter turns and mirrors. A pixel is kChannels samples, which keep their order; the widths of
// planes count samples. Source and destination must not overlap.
#pragma once

#include <algorithm>
#include <cassert>

#include "base/plane_ops.h"

namespace lowlux {

// The same samples, last row first.
template <typename T>
Plane<T> upsideDown(Plane<T> plane) {
  if (plane.empty()) return plane;
  return {plane.row(plane.height - 1), plane.width, plane.height, -plane.pitch};
}

// Left and right change places.
template <int kChannels = 1, typename T>
void mirrorPlane(ConstPlane<T> src, Plane<T> dst) {
  assert(src.size() == dst.size());
  const int width = src.width / kChannels;
  for (int y = 0; y < src.height; ++y) {
    const T* in = src.row(y);
    T* out = dst.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      for (int c = 0; c < kChannels; ++c) {
        out[x * kChannels + c] = in[(width - 1 - x) * kChannels + c];
      }
    }
  }
}

// Rows become columns. Works in tiles, so that both planes are walked within the cache.
template <int kChannels = 1, typename T>
void transposePlane(ConstPlane<T> src, Plane<T> dst) {
  constexpr int kTile = 32;
  const int width = src.width / kChannels;
  assert(dst.height == width && dst.width == src.height * kChannels);
  for (int left = 0; left < width; left += kTile) {
    for (int top = 0; top < src.height; top += kTile) {
      const int bottom = std::min(top + kTile, src.height);
      for (int x = left; x < std::min(left + kTile, width); ++x) {
        T* out = dst.row(x);
        for (int y = top; y < bottom; ++y) {
          std::copy_n(src.row(y) + x * kChannels, kChannels, out + y * kChannels);
        }
      }
    }
  }
}

// Clockwise by 0, 90, 180 or 270 degrees.
template <int kChannels = 1, typename T>
void turnPlane(ConstPlane<T> src, Plane<T> dst, int degrees) {
  switch (degrees) {
    case 90:
      return transposePlane<kChannels>(upsideDown(src), dst);
    case 180:
      return mirrorPlane<kChannels>(upsideDown(src), dst);
    case 270:
      return transposePlane<kChannels>(src, upsideDown(dst));
    default:
      assert(degrees == 0);
      return copyPlane(src, dst);
  }
}

}  // namespace lowlux
