#include "gloaming/align/types/reductions.h"

#include "kernels/binomial.h"
#include "kernels/pyramid.h"
#include "threadpool/row_bands.h"

namespace lowlux::gloaming::align {
namespace {

// A destination may be smaller than half of the source, never larger.
void halveRows(ConstPlane<u8> src, Plane<u8> dst, Range rows, Border border) {
  assert(covers(src.size().halved(), dst.size()));
  pyramidReduceRows(src, dst, rows, {border});
}

void reduceInBands(ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst,
                   void (*reduceRows)(ConstPlane<u8>, Plane<u8>, Range)) {
  if (src.empty() || dst.empty()) return;
  constexpr int kBands = 8;
  runRowBands(partsFor(src.size()) > 1 ? pool : nullptr, dst.height, kBands,
              [&](int, Range rows) { reduceRows(src, dst, rows); });
}

}  // namespace

void HalfDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  halveRows(src, dst, rows, Border::kMirror);
}

void HalfDown(ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst) {
  reduceInBands(pool, src, dst, HalfDownRows);
}

Result HalfDownChecked(ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst) {
  if (src.empty() || dst.size() != src.size().halved()) return kInvalidArgument;
  HalfDown(pool, src, dst);
  return kOk;
}

void HalfDownReplicateRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  halveRows(src, dst, rows, Border::kRepeat);
}

void HalfDownReplicate(ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst) {
  reduceInBands(pool, src, dst, HalfDownReplicateRows);
}

void QuarterDownRows(ConstPlane<u8> src, Plane<u8> dst, Range rows) {
  binomialRows<5, 4>(src, dst, rows, kMirroredBorders);
}

GrayMatrix QuarterDown(MemoryManager* memory, ThreadPool* pool, ConstPlane<u8> src) {
  const auto quarter = AlignMatrixCreate<u8>(memory, quartered(src.size()));
  reduceInBands(pool, src, quarter.plane(), QuarterDownRows);
  return quarter.readOnly();
}

}  // namespace lowlux::gloaming::align
