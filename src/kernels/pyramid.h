// The two steps between the levels of a pyramid. A coarse plane has its fine plane's size halved,
// and its sample (x, y) sits on the fine sample (2x, 2y). Every kernel also comes as one row, for
// callers that work in bands and never hold a whole level.
// Also: pyramidExpand16, pyramidExpand32 and so on for each kernel.
#pragma once

#include <algorithm>

#include "base/plane.h"
#include "kernels/border.h"

namespace lowlux {

// How a reduction treats the plane's edge, and the four fraction bits of its sums.
struct Reduction {
  Border border = Border::kMirror;
  bool truncates = false;  // otherwise to nearest, halves up
};

// The rows that one coarse row is reduced from.
template <typename T>
struct FineRows {
  const T* above;
  const T* centre;
  const T* below;
};

// The rows that one fine row is expanded from; on a coarse row, that one twice.
template <typename T>
struct CoarseRows {
  const T* upper;
  const T* lower;
};

// rowAt(y) gives a row of the other level, wherever it is kept. Rows are asked for top down.
template <typename T, typename RowAt>
FineRows<T> fineRowsOf(int coarseY, int fineHeight, RowAt&& rowAt, Reduction rule = {}) {
  return {rowAt(insideIndex(2 * coarseY - 1, fineHeight, rule.border)), rowAt(2 * coarseY),
          rowAt(insideIndex(2 * coarseY + 1, fineHeight, rule.border))};
}
template <typename T, typename RowAt>
CoarseRows<T> coarseRowsOf(int fineY, int coarseHeight, RowAt&& rowAt) {
  return {rowAt(fineY / 2), rowAt(std::min((fineY + 1) / 2, coarseHeight - 1))};
}
// For a fine plane of any height.
template <typename T>
CoarseRows<T> coarseRowsOf(int fineY, ConstPlane<T> coarse) {
  return {coarse.clampedRow(fineY / 2), coarse.clampedRow((fineY + 1) / 2)};
}

// The mean under [1 2 1] x [1 2 1], for u8, u16, i16 and i32 (of up to 27 bits). From u8 into i16
// the whole sum is kept, which is the mean in Q4. An odd size may be halved either way, up or down.
template <typename Fine, typename Coarse>
void pyramidReduceRow(FineRows<Fine> fine, int fineWidth, Coarse* coarse, int coarseWidth,
                      Reduction rule = {});
template <typename T>
void pyramidReduceRows(ConstPlane<T> fine, Plane<T> coarse, Range rows, Reduction rule = {}) {
  if (coarse.empty()) return;
  const auto rowAt = [&](int y) { return fine.row(y); };
  for (int y = rows.begin; y < rows.end; ++y) {
    pyramidReduceRow(fineRowsOf<T>(y, fine.height, rowAt, rule), fine.width, coarse.row(y),
                     coarse.width, rule);
  }
}
template <typename T>
void pyramidReduce(ConstPlane<T> fine, Plane<T> coarse, Reduction rule = {});
void reducePlaneU8(ConstPlane<u8> fine, Plane<i16> coarseQ4);
inline void reducePlaneS16(ConstPlane<i16> fine, Plane<i16> coarse) { pyramidReduce(fine, coarse); }

// For a RowCache: makes the rows of the reduction of the level whose row y is fineRowAt(y).
template <typename Fine, typename Coarse, typename RowAt>
auto reductionOf(RowAt fineRowAt, Size fineSize) {
  return [=](int y, Coarse* row) {
    pyramidReduceRow(fineRowsOf<Fine>(y, fineSize.height, fineRowAt), fineSize.width, row,
                     fineSize.halved().width);
  };
}

// The expansion X, for i16 and i32: the mean of the one, two or four nearest coarse samples,
// halves up. Past the last coarse row and column it repeats them.
template <typename T>
void pyramidExpandRow(CoarseRows<T> coarse, T* fine, int width);
template <typename T>
void pyramidExpand(ConstPlane<T> coarse, Plane<T> fine);

// fine - X makes a level its own detail, and fine + X undoes that. In place, wrapping.
template <typename T>
void pyramidSubtractExpandedRow(CoarseRows<T> coarse, T* fine, int width);
template <typename T>
void pyramidSubtractExpanded(ConstPlane<T> coarse, Plane<T> fine);
template <typename T>
void pyramidAddExpandedRow(CoarseRows<T> coarse, T* fine, int width);
template <typename T>
void pyramidAddExpanded(ConstPlane<T> coarse, Plane<T> fine);

// Levels of one size, wrapping.
template <typename T>
void pyramidSubtract(ConstPlane<T> a, ConstPlane<T> b, Plane<T> difference);
template <typename T>
void pyramidAdd(ConstPlane<T> a, ConstPlane<T> b, Plane<T> sum);

// Detail and collapse of a byte plane, luma or chroma, under a level in Q4: fine - (X >> 4) +
// kNoDetail and detail + (X >> 4) - kNoDetail, each clamped to a byte. Rows may be the same.
inline constexpr int kNoDetail = 128;
void detailRow(CoarseRows<i16> coarseQ4, const u8* fine, u8* detail, int width);
void chromaDetailU8(ConstPlane<i16> coarseQ4, Plane<u8> fine);
void collapseRow(CoarseRows<i16> coarseQ4, const u8* detail, u8* fine, int width);
void chromaCollapseU8(ConstPlane<i16> coarseQ4, Plane<u8> fine);

}  // namespace lowlux
