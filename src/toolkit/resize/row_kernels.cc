/*
 * Computes single rows for the resizes: first along a source row into 16-bit sums, then between
 * two such rows into bytes, or by copying the nearer sample.
 */
#include "toolkit/resize/row_kernels.h"

#include "base/plane_ops.h"

namespace lowlux::toolkit {

// A column's two samples are fetched into one word. That leaves a loop of bare loads, and
// arithmetic that vectorises.
void ImgResizeRowInterp(const u8* src, LooseU16* out, int count, ColumnTable columns) {
#pragma GCC unroll 8
  // Samples 10 and 20 become 10 + 20 * 256 = 5130, which the next loop splits again and overwrites
  // in place.
  for (int x = 0; x < count; ++x) out[x] = src[columns.left[x]] | src[columns.right[x]] << 8;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < count; ++x) {
    out[x] =
        (out[x] & 0xFF) * (kFullWeight - columns.weight[x]) + (out[x] >> 8) * columns.weight[x];
  }
}

void ImgResizeRowBlend(const LooseU16* a, const LooseU16* b, u8* out, int count, int weight) {
  // Each pass adds eight fraction bits, so the shift by 16 removes both. The largest sum, 65280 *
  // 256, fits an int.
  const u16 weightOfA = kFullWeight - weight;
  const u16 weightOfB = weight;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < count; ++x) out[x] = (a[x] * weightOfA + b[x] * weightOfB) >> 16;
}

void ImgResizeRowNearest(const u8* src, u8* out, int count, ColumnTable columns) {
  for (int x = 0; x < count; ++x) {
    out[x] = src[columns.weight[x] < kFullWeight / 2 ? columns.left[x] : columns.right[x]];
  }
}

void ImgResizeRowSelect(const u8* a, const u8* b, u8* out, int count, int weight) {
  std::copy_n(weight < kFullWeight / 2 ? a : b, count, out);
}

void ImgResizeYuyvRowBlend(const u8* src, const LooseU16* chromaOffsets, const LooseU16* a,
                           const LooseU16* b, u8* y, u8* u, u8* v, int count, int weight) {
  // The blend expects the weight of `b`, so that of `a` is turned round.
  ImgResizeRowBlend(a, b, y, count & ~1, kFullWeight - weight);
  for (int k = 0; k < count / 2; ++k) {
    u[k] = src[chromaOffsets[k]];
    v[k] = src[chromaOffsets[k] + 2];
  }
}

}  // namespace lowlux::toolkit
