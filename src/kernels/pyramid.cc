/*
 * Halves planes with a [1 2 1] x [1 2 1] kernel and doubles them again by averaging neighbouring
 * coarse samples. Plane functions split the rows among parallel parts and hand each to a row
 * kernel, which writes just its own output row. Subtracting an expanded coarse plane leaves the
 * detail, and adding the same expansion restores the plane, except where the byte versions clamp,
 * so the coarse plane must not change in between. Those versions keep coarse samples at 16 times
 * the scale and store detail around kNoDetail.
 */
#include "kernels/pyramid.h"

#include <type_traits>

#include "base/parallel.h"
#include "base/plane_ops.h"
#include "kernels/byte_pair.h"

namespace lowlux {
namespace {

// Goes through u32 so that overflow wraps instead of being undefined for signed samples. The sum
// undoes a wrapped difference: in 16 bits -30000 - 10000 becomes 25536, and 25536 + 10000 becomes
// -30000.
constexpr auto kWrappingSum = []<typename T>(T a, T b) -> T { return u32(a) + u32(b); };
constexpr auto kWrappingDifference = []<typename T>(T a, T b) -> T { return u32(a) - u32(b); };

template <typename MakeRow>
void forEachRow(Size fineSize, int rowCount, MakeRow makeRow) {
  if (fineSize.width <= 0) return;
  parallelFor({0, rowCount}, partsFor(fineSize), [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) makeRow(y);
  });
}

template <typename Fine, typename Coarse>
void reducePlane(ConstPlane<Fine> fine, Plane<Coarse> coarse, Reduction rule) {
  // The row kernel writes its first and last sample unconditionally, so it must not be given an
  // empty coarse row.
  if (coarse.empty()) return;
  const auto rowAt = [&](int y) { return fine.row(y); };
  forEachRow(fine.size(), coarse.height, [&](int y) {
    pyramidReduceRow(fineRowsOf<Fine>(y, fine.height, rowAt, rule), fine.width, coarse.row(y),
                     coarse.width, rule);
  });
}

// (a + b + c + d + 2) >> 2 without leaving T: vectors hold twice as many samples that way.
template <typename T>
T meanOfFour(T a, T b, T c, T d) {
  // At most 14. For 5, 6, 7 and 8 the quarters add up to 5 and the remainders to 8, which gives 5
  // + 2 = 7, the same as 28 >> 2.
  const T remainders = (a & 3) + (b & 3) + (c & 3) + (d & 3) + 2;
  return (a >> 2) + (b >> 2) + (c >> 2) + (d >> 2) + (remainders >> 2);
}

// dst[x] = combine(src[x], X[x]). `dst` may be `src`.
template <typename T, typename Fine, typename Combine>
void combineWithExpansion(CoarseRows<T> coarse, const Fine* src, Fine* dst, int width,
                          Combine combine) {
  const T *upper = coarse.upper, *lower = coarse.lower;
  // The last coarse index read, so a coarse row needs (width + 1) / 2 samples. Widths 5 and 6 both
  // give 2: the loop makes samples 0 to 3, and what remains comes from coarse column 2 alone.
  const int last = (width - 1) / 2;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < last; ++x) {
    const T onColumn = meanOfFour(upper[x], lower[x], upper[x], lower[x]);
    const T offColumn = meanOfFour(upper[x], lower[x], upper[x + 1], lower[x + 1]);
    if constexpr (std::is_same_v<Fine, u8>) {
      // Both bytes are read before either is stored, which working in place needs.
      const auto [even, odd] = loadPair(src, x);
      storePair(dst, x, combine(even, onColumn), combine(odd, offColumn));
    } else {
      dst[2 * x] = combine(src[2 * x], onColumn);
      dst[2 * x + 1] = combine(src[2 * x + 1], offColumn);
    }
  }
  const T atEnd = meanOfFour(upper[last], lower[last], upper[last], lower[last]);
  for (int x = 2 * last; x < width; ++x) dst[x] = combine(src[x], atEnd);
}

template <typename T, typename Fine, typename RowKernel>
void expandInto(ConstPlane<T> coarse, Plane<Fine> fine, RowKernel kernel) {
  forEachRow(fine.size(), fine.height,
             [&](int y) { kernel(coarseRowsOf<T>(y, coarse), fine.row(y), fine.width); });
}

}  // namespace

template <typename Fine, typename Coarse>
void pyramidReduceRow(FineRows<Fine> fine, int fineWidth, Coarse* coarse, int coarseWidth,
                      Reduction rule) {
  using Sum = std::conditional_t<std::is_same_v<Fine, u8>, u16, i32>;
  // With one type on both sides the sum is divided by 16. Bytes reduced to i16 keep the whole sum,
  // so a flat 100 becomes 1600 and `half` is 0. Byte sums reach at most 16 * 255 + 8 = 4088, which
  // u16 holds.
  constexpr int kShift = std::is_same_v<Fine, Coarse> ? 4 : 0;
  const Sum half = rule.truncates ? 0 : (1 << kShift) / 2;
  const auto column = [fine](int x) -> Sum {
    return fine.above[x] + 2 * fine.centre[x] + fine.below[x];
  };
  const auto mean = [=](int left, int centre, int right) -> Coarse {
    return static_cast<Sum>(column(left) + 2 * column(centre) + column(right) + half) >> kShift;
  };
  // Only the neighbours go through the border rule, so the centre, up to 2 * (coarseWidth - 1),
  // must lie inside the fine row. With 5 fine and 3 coarse samples the last centre is 4, and its
  // neighbour 5 becomes 4 when repeated or 3 when mirrored.
  const auto meanAtEdge = [=](int x) {
    return mean(insideIndex(x - 1, fineWidth, rule.border), x,
                insideIndex(x + 1, fineWidth, rule.border));
  };

  const int last = coarseWidth - 1;
  coarse[0] = meanAtEdge(0);
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 1; x < last; ++x) coarse[x] = mean(2 * x - 1, 2 * x, 2 * x + 1);
  coarse[last] = meanAtEdge(2 * last);
}

template <typename T>
void pyramidReduce(ConstPlane<T> fine, Plane<T> coarse, Reduction rule) {
  reducePlane<T>(fine, coarse, rule);
}

void reducePlaneU8(ConstPlane<u8> fine, Plane<i16> coarseQ4) {
  reducePlane<u8>(fine, coarseQ4, {});
}

template <typename T>
void pyramidExpandRow(CoarseRows<T> coarse, T* fine, int width) {
  // The old sample is taken by reference and ignored, so `fine` need not be filled beforehand.
  combineWithExpansion(coarse, fine, fine, width, [](const T&, T expanded) { return expanded; });
}

template <typename T>
void pyramidExpand(ConstPlane<T> coarse, Plane<T> fine) {
  expandInto<T>(coarse, fine, pyramidExpandRow<T>);
}

template <typename T>
void pyramidSubtractExpandedRow(CoarseRows<T> coarse, T* fine, int width) {
  combineWithExpansion(coarse, fine, fine, width, kWrappingDifference);
}

template <typename T>
void pyramidSubtractExpanded(ConstPlane<T> coarse, Plane<T> fine) {
  expandInto<T>(coarse, fine, pyramidSubtractExpandedRow<T>);
}

template <typename T>
void pyramidAddExpandedRow(CoarseRows<T> coarse, T* fine, int width) {
  combineWithExpansion(coarse, fine, fine, width, kWrappingSum);
}

template <typename T>
void pyramidAddExpanded(ConstPlane<T> coarse, Plane<T> fine) {
  expandInto<T>(coarse, fine, pyramidAddExpandedRow<T>);
}

template <typename T>
void pyramidSubtract(ConstPlane<T> a, ConstPlane<T> b, Plane<T> difference) {
  mapSamples(difference, kWrappingDifference, a, b);
}

template <typename T>
void pyramidAdd(ConstPlane<T> a, ConstPlane<T> b, Plane<T> sum) {
  mapSamples(sum, kWrappingSum, a, b);
}

void detailRow(CoarseRows<i16> coarseQ4, const u8* fine, u8* detail, int width) {
  combineWithExpansion(coarseQ4, fine, detail, width, [](i16 sample, i16 expanded) {
    return clampToByte(sample - (expanded >> 4) + kNoDetail);
  });
}

void chromaDetailU8(ConstPlane<i16> coarseQ4, Plane<u8> fine) {
  expandInto<i16>(coarseQ4, fine, [](CoarseRows<i16> coarse, u8* row, int width) {
    detailRow(coarse, row, row, width);
  });
}

// Undoes detailRow where that did not clamp, given the same coarse row. A sample of 120 over an
// expanded 1607, which the shift makes 100, is stored as kNoDetail + 20 and comes back as 120.
void collapseRow(CoarseRows<i16> coarseQ4, const u8* detail, u8* fine, int width) {
  combineWithExpansion(coarseQ4, detail, fine, width, [](i16 sample, i16 expanded) {
    return clampToByte(sample + (expanded >> 4) - kNoDetail);
  });
}

void chromaCollapseU8(ConstPlane<i16> coarseQ4, Plane<u8> fine) {
  expandInto<i16>(coarseQ4, fine, [](CoarseRows<i16> coarse, u8* row, int width) {
    collapseRow(coarse, row, row, width);
  });
}

// The templates are defined in this source file, so callers with a sample type not listed here
// fail to link.
template void pyramidReduceRow(FineRows<u8>, int, u8*, int, Reduction);
template void pyramidReduceRow(FineRows<u8>, int, i16*, int, Reduction);
template void pyramidReduceRow(FineRows<u16>, int, u16*, int, Reduction);
template void pyramidReduceRow(FineRows<i16>, int, i16*, int, Reduction);
template void pyramidReduceRow(FineRows<i32>, int, i32*, int, Reduction);
template void pyramidReduce(ConstPlane<u8>, Plane<u8>, Reduction);
template void pyramidReduce(ConstPlane<i16>, Plane<i16>, Reduction);
template void pyramidReduce(ConstPlane<i32>, Plane<i32>, Reduction);
template void pyramidExpandRow(CoarseRows<i16>, i16*, int);
template void pyramidExpandRow(CoarseRows<i32>, i32*, int);
template void pyramidExpand(ConstPlane<i16>, Plane<i16>);
template void pyramidExpand(ConstPlane<i32>, Plane<i32>);
template void pyramidSubtractExpandedRow(CoarseRows<i16>, i16*, int);
template void pyramidSubtractExpandedRow(CoarseRows<i32>, i32*, int);
template void pyramidSubtractExpanded(ConstPlane<i16>, Plane<i16>);
template void pyramidSubtractExpanded(ConstPlane<i32>, Plane<i32>);
template void pyramidAddExpandedRow(CoarseRows<i16>, i16*, int);
template void pyramidAddExpandedRow(CoarseRows<i32>, i32*, int);
template void pyramidAddExpanded(ConstPlane<i16>, Plane<i16>);
template void pyramidAddExpanded(ConstPlane<i32>, Plane<i32>);
template void pyramidSubtract(ConstPlane<i16>, ConstPlane<i16>, Plane<i16>);
template void pyramidSubtract(ConstPlane<i32>, ConstPlane<i32>, Plane<i32>);
template void pyramidAdd(ConstPlane<i16>, ConstPlane<i16>, Plane<i16>);
template void pyramidAdd(ConstPlane<i32>, ConstPlane<i32>, Plane<i32>);

}  // namespace lowlux
