/*
 * Shrinks grey planes to half or a quarter of each side. The functions for rows fill a range of
 * destination rows, and those for whole planes pass them to reduceInBands, which splits the
 * destination's height into parts.
 */
#include "gloaming/align/types/reductions.h"

#include "base/parallel.h"
#include "kernels/pyramid.h"

namespace lowlux::gloaming::align {
namespace {

// A destination may be smaller than half of the source, never larger.
void halveRows(ConstPlane<u8> src, Plane<u8> dst, Range rows, Border border) {
  assert(covers(src.size().halved(), dst.size()));
  pyramidReduceRows(src, dst, rows, {border});
}

void reduceInBands(ConstPlane<u8> src, Plane<u8> dst,
                   void (*reduceRows)(ConstPlane<u8>, Plane<u8>, Range)) {
  if (src.empty() || dst.empty()) return;
  parallelFor({0, dst.height}, partsFor(src.size()),
              [&](Range rows) { reduceRows(src, dst, rows); });
}

}  // namespace

void HalfDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  halveRows(src, dst, rows, Border::kMirror);
}

void HalfDown(ConstPlane<u8> src, Plane<u8> dst) { reduceInBands(src, dst, HalfDownRows); }

Result HalfDownChecked(ConstPlane<u8> src, Plane<u8> dst) {
  // Stricter than HalfDown, which also takes a smaller destination: a 5 x 5 source needs exactly 3
  // x 3. Emptiness is tested apart, because an empty source and an empty destination would agree
  // in size.
  if (src.empty() || dst.size() != src.size().halved()) return kInvalidArgument;
  HalfDown(src, dst);
  return kOk;
}

void HalfDownReplicateRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  halveRows(src, dst, rows, Border::kRepeat);
}

void HalfDownReplicate(ConstPlane<u8> src, Plane<u8> dst) {
  reduceInBands(src, dst, HalfDownReplicateRows);
}

void QuarterDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  binomialRows<5, 4>(src, dst, rows, kMirroredBorders);
}

GrayMatrix QuarterDown(MemoryManager* memory, ConstPlane<u8> src) {
  // Sizes round up, so 9 x 6 gives 3 x 2, and an empty source gives an empty matrix.
  const auto quarter = AlignMatrixCreate<u8>(memory, quartered(src.size()));
  reduceInBands(src, quarter.plane(), QuarterDownRows);
  return quarter.readOnly();
}

}  // namespace lowlux::gloaming::align
