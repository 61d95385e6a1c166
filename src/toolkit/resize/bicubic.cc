/*
 * Tables a source position and the weights for every destination column once, then filters source
 * rows across into a ring of 32-bit sums and weighs four of them down into each destination row.
 * The checked entry point settles null planes, equal sizes, scratch and small sides, in that
 * order, before the kernel carves its tables and ring off the scratch.
 */
#include "toolkit/resize/bicubic.h"

#include "threadpool/bicubic.h"
#include "threadpool/plane_resize.h"

namespace lowlux::toolkit {
namespace {

// The index takes 4 bytes and the ring's four sums 16, which leaves 12 for the weights.
constexpr i64 kScratchPerColumn = 32;

// For each column, `indices` has a place in the source and `weights` the bytes of its CubicWeights.
void filterRow(const u8* samples, int last, const LooseI32* indices, const u8* weights,
               LooseI32* out, int width) {
  for (int x = 0; x < width; ++x) {
    CubicWeights w;
    MMemCpy(&w, weights + x * sizeof w, sizeof w);
    out[x] = 0;
    for (int tap = 0; tap < kCubicTaps; ++tap) {
      // At index 0 the first tap would be sample -1 and reads sample 0 instead.
      out[x] += w[tap] * samples[std::clamp(indices[x] - 1 + tap, 0, last)];
    }
  }
}

}  // namespace

ImgStatus ImgResizePlaneBicubic(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  if (anyNull(src, dst)) return ImgErrNull;
  if (src.size() == dst.size()) {
    copyPlane(src, dst);
    return ImgOk;
  }
  if (const ImgStatus failure = checkScratch(scratch, kScratchPerColumn * dst.width))
    return failure;
  constexpr Size kSmallest{kSmallestScaledSide, kSmallestScaledSide};
  if (!covers(src.size(), kSmallest) || !covers(dst.size(), kSmallest)) return ImgErrUnsupported;
  ImgResizeBicubicKernel(scratch, src, dst);
  return ImgOk;
}

void ImgResizeBicubicKernel(Scratch scratch, ConstPlane<u8> src, Plane<u8> dst) {
  const int width = dst.width;
  LooseI32* const indices = takeI32(scratch, width);
  u8* const weights = takeBytes(scratch, i64{width} * sizeof(CubicWeights));
  for (int x = 0; x < width; ++x) {
    const CubicPosition position = cubicPositionOf(x, width, {0, src.width});
    indices[x] = position.index;
    MMemCpy(weights + x * sizeof(CubicWeights), ResizeCubicWeights(position.phase).data(),
            sizeof(CubicWeights));
  }

  LooseI32* const ring = takeI32(scratch, i64{kCubicTaps} * width);
  const auto filtered = [&](int y) -> LooseI32* {
    return ring + (y & (kCubicTaps - 1)) * i64{width};
  };
  int nextRow = -1;
  for (int y = 0; y < dst.height; ++y) {
    const auto [row, phase] = cubicPositionOf(y, dst.height, {0, src.height});
    // Each source row is filtered at most once. After row 5 the ring holds 4 to 7; for row 6 only
    // 8 is added, in the slot of 4. A jump to row 20 starts at 19 and skips those between.
    for (nextRow = std::max(nextRow, row - 1); nextRow <= row + 2; ++nextRow) {
      filterRow(src.clampedRow(nextRow), src.width - 1, indices, weights, filtered(nextRow), width);
    }
    const CubicWeights w = ResizeCubicWeights(phase);
    for (int x = 0; x < width; ++x) {
      dst.at(x, y) = weighCubicRows(w, filtered(row - 1)[x], filtered(row)[x], filtered(row + 1)[x],
                                    filtered(row + 2)[x]);
    }
  }
}

}  // namespace lowlux::toolkit
