// Doubling by midpoints. The fine sample (2x, 2y) is the coarse sample (x, y); past the last coarse
// row and column, these repeat.
#pragma once

#include <algorithm>

#include "base/plane_ops.h"
#include "kernels/pyramid.h"

namespace lowlux {

// Halves round up.
template <typename T>
constexpr T midpointOf(T a, T b) {
  return static_cast<T>((a + b + 1) >> 1);
}

// fine[x] = combine(base[x], X[x]), where X takes midpoints along the rows and then between them,
// so that a cell's centre is rounded twice. `fine` may be `base`.
template <typename T, typename Combine>
void combineWithMidpoints(CoarseRows<T> coarse, int coarseWidth, const T* base, T* fine, int width,
                          Combine combine) {
  const auto [upper, lower] = coarse;
  const int cells = std::min(coarseWidth - 1, width / 2);
  // Clang extends this promise only to the reads that stand in the loop itself, not in a lambda.
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < cells; ++x) {
    const T onColumn = midpointOf(upper[x], lower[x]);
    const T afterColumn =
        midpointOf(midpointOf(upper[x], upper[x + 1]), midpointOf(lower[x], lower[x + 1]));
    const T even = combine(base[2 * x], onColumn);
    const T odd = combine(base[2 * x + 1], afterColumn);
    fine[2 * x] = even;
    fine[2 * x + 1] = odd;
  }
  for (int x = 2 * cells; x < width; ++x) {
    fine[x] = combine(base[x], midpointOf(upper[cells], lower[cells]));
  }
}

// X itself, for some rows of `fine`.
template <typename T>
void enlargeByMidpoints(ConstPlane<T> coarse, Plane<T> fine, Range rows) {
  for (int y = rows.begin; y < rows.end; ++y) {
    combineWithMidpoints(coarseRowsOf<T>(y, coarse), coarse.width, fine.row(y), fine.row(y),
                         fine.width, [](T, T enlarged) { return enlarged; });
  }
}

// For planes of pairs, whose widths count samples. A cell's centre is the mean of its four corners,
// rounded once. An odd last row of `fine` repeats the one before it.
template <typename T>
void enlargePairs(ConstPlane<T> coarse, Plane<T> fine, Range rows) {
  const int last = coarse.width / 2 - 1;
  const int cells = std::min(fine.width / 4, last + 1);
  const int lastPairedRow = std::max(roundDown(fine.height, 2) - 1, 0);
  for (int y = rows.begin; y < rows.end; ++y) {
    const CoarseRows<T> around = coarseRowsOf<T>(std::min(y, lastPairedRow), coarse);
    T* const out = fine.row(y);
    const auto makeCell = [around, out](int x, int next) {
      for (int c = 0; c < 2; ++c) {
        const int here = around.upper[2 * x + c] + around.lower[2 * x + c];
        const int there = around.upper[2 * next + c] + around.lower[2 * next + c];
        out[4 * x + c] = static_cast<T>((here + 1) >> 1);
        out[4 * x + 2 + c] = static_cast<T>((here + there + 2) >> 2);
      }
    };
    const int inner = std::min(cells, last);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < inner; ++x) makeCell(x, x + 1);
    if (cells > last) makeCell(last, last);
    for (int x = 4 * cells; x < fine.width; ++x) {
      const int i = 2 * std::min(cells, last) + x % 2;
      out[x] = midpointOf(around.upper[i], around.lower[i]);
    }
  }
}

}  // namespace lowlux
