// What a kernel finds beyond the edge of a plane.
#pragma once

#include <algorithm>
#include <cassert>

#include "base/plane_ops.h"

namespace lowlux {

enum class Border {
  kRepeat,    // a a | a b c d | d d
  kMirror,    // c b | a b c d | c b
  kConstant,  // k k | a b c d | k k
  kCopy,      // nothing: where the window leaves the plane, the source sample is copied
};

// The index in 0 .. count - 1 that stands for `index`, under kRepeat or kMirror. Where a plane is
// too short to mirror, its far edge repeats.
constexpr int insideIndex(int index, int count, Border border) {
  assert(border == Border::kRepeat || border == Border::kMirror);
  if (border == Border::kMirror) {
    index = index < 0 ? -index : index < count ? index : 2 * (count - 1) - index;
  }
  return std::clamp(index, 0, count - 1);
}

template <typename T>
T* rowWithBorder(Plane<T> plane, int y, Border border) {
  return plane.row(insideIndex(y, plane.height, border));
}

// Fills `before` pixels in front of a row of `width` pixels and `after` pixels behind it. A pixel
// is kChannels samples.
template <int kChannels = 1, typename T>
void extendRow(T* row, int width, int before, int after, Border border,
               std::type_identity_t<T> constant = {}) {
  const auto fill = [=](int x) {
    for (int c = 0; c < kChannels; ++c) {
      row[x * kChannels + c] = border == Border::kConstant
                                   ? constant
                                   : row[insideIndex(x, width, border) * kChannels + c];
    }
  };
  for (int x = -before; x < 0; ++x) fill(x);
  for (int x = width; x < width + after; ++x) fill(x);
}

// Fills all of `padded` that lies outside `inner` from what lies inside.
template <typename T>
void extendPlane(Plane<T> padded, const Rect& inner, Border border,
                 std::type_identity_t<T> constant = {}) {
  assert(!inner.empty() && inner.liesIn(padded.size()));
  for (int y = inner.top; y < inner.bottom; ++y) {
    extendRow(padded.row(y) + inner.left, inner.width(), inner.left, padded.width - inner.right,
              border, constant);
  }
  for (int y = 0; y < padded.height; ++y) {
    if (inner.top <= y && y < inner.bottom) continue;
    if (border == Border::kConstant) {
      std::fill_n(padded.row(y), padded.width, constant);
    } else {
      const int source = inner.top + insideIndex(y - inner.top, inner.height(), border);
      std::copy_n(padded.row(source), padded.width, padded.row(y));
    }
  }
}

// Copies `src` to `origin` in the larger plane `padded` and fills the rest of that.
template <typename T>
void padPlane(ConstPlane<T> src, Plane<T> padded, Point<int> origin, Border border,
              std::type_identity_t<T> constant = {}) {
  const Rect inner = Rect::at(origin, src.size());
  copyPlane(src, padded.crop(inner));
  extendPlane(padded, inner, border, constant);
}

}  // namespace lowlux
