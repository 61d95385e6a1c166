// Binomial reductions of grey images. Pixel (x, y) of a result sits on the source's (2x, 2y) or
// (4x, 4y).
#pragma once

#include <array>

#include "base/result.h"
#include "gloaming/align/types/align_matrix.h"
#include "kernels/binomial.h"

namespace lowlux::gloaming::align {

constexpr Size quartered(Size size) { return {(size.width + 3) / 4, (size.height + 3) / 4}; }

// [1 2 1] x [1 2 1], edges mirrored.
void HalfDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows);
void HalfDown(ConstPlane<u8> src, Plane<u8> dst);
// kInvalidArgument unless `dst` has the size of `src`, halved and rounded up.
[[nodiscard]] Result HalfDownChecked(ConstPlane<u8> src, Plane<u8> dst);

// The same with edges repeated.
void HalfDownReplicateRows(ConstPlane<u8> src, Plane<u8> dst, Range rows);
void HalfDownReplicate(ConstPlane<u8> src, Plane<u8> dst);

// [1 4 6 4 1] down five rows, unscaled.
inline void FiveRowSum(const std::array<const u8*, 5>& rows, u16* sums, int width) {
  for (int x = 0; x < width; ++x) sums[x] = binomialSum<5, u16>([&](int k) { return rows[k][x]; });
}

// [1 4 6 4 1] x [1 4 6 4 1], edges mirrored, to the quartered size.
void QuarterDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows);
GrayMatrix QuarterDown(MemoryManager* memory, ConstPlane<u8> src);

}  // namespace lowlux::gloaming::align
