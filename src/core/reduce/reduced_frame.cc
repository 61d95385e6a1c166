/*
 * Builds the planes of a frame halved three times by pulling rows: a request for a finished row
 * makes each stage ask the one before it for its input, through row caches. The output rows are
 * split into ranges, and each range sets up its own caches, so parallel parts share none. Luma
 * takes three halvings, chroma only two, as it is stored at half size.
 */
#include "core/reduce/reduced_frame.h"

#include <functional>

#include "base/parallel.h"
#include "kernels/pyramid.h"
#include "kernels/row_cache.h"

namespace lowlux {
namespace {

template <typename T, typename RowAt>
void reduceTwice(MemoryManager* memory, Size size, RowAt& rowAt, Plane<T> dst, Range rows) {
  const Size half = size.halved();
  // std::ref makes the reduction draw on the caller's row source itself; a copy would carry a
  // cache of its own.
  auto halfRowAt = cachedRows<T>(memory, half.width, reductionOf<T, T>(std::ref(rowAt), size));
  const auto makeRow = reductionOf<T, T>(std::ref(halfRowAt), half);
  for (int y = rows.begin; y < rows.end; ++y) makeRow(y, dst.row(y));
}

void reduceLuma(MemoryManager* memory, ConstPlane<u8> luma, Plane<i16> dstQ4, Range rows) {
  const Size half = luma.size().halved();
  const auto rowAt = [luma](int y) { return luma.row(y); };
  auto halfRowAt = cachedRows<i16>(memory, half.width, reductionOf<u8, i16>(rowAt, luma.size()));
  reduceTwice(memory, half, halfRowAt, dstQ4, rows);
}

template <int kOffset>
void reduceChannel(MemoryManager* memory, ConstPlane<u8> pairs, Plane<u8> dst, Range rows) {
  // The plane's width counts bytes, two to a pair: 4000 bytes give 2000 samples.
  const Size size{pairs.width / 2, pairs.height};
  auto rowAt = cachedRows<u8>(memory, size.width, [pairs, size](int y, u8* channel) {
    const u8* row = pairs.row(y);
    const int width = size.width;
    for (int x = 0; x < width; ++x) channel[x] = row[2 * x + kOffset];
  });
  reduceTwice(memory, size, rowAt, dst, rows);
}

}  // namespace

ReducedFrame prepareFrameChroma(MemoryManager* memory, const ImageRecord& frame) {
  const Size size = sizeOf(frame).halved().halved().halved();
  ReducedFrame reduced{{memory, size}, {memory, size}, {memory, size}, {memory, size}};
  const bool uIsFirst = uOffset(frame.u32Format) == 0;
  parallelFor({0, size.height}, partsFor(sizeOf(frame)), [&](Range rows) {
    reduceLuma(memory, lumaOf(frame), reduced.lumaQ4, rows);
    // Needs the rows that reduceLuma has just filled. The shift drops four fraction bits: 1615
    // becomes 100.
    mapSamples(
        reduced.luma.rows(rows), [](i16 q4) { return q4 >> 4; }, reduced.lumaQ4.rows(rows));
    reduceChannel<0>(memory, chromaOf(frame), uIsFirst ? reduced.u : reduced.v, rows);
    reduceChannel<1>(memory, chromaOf(frame), uIsFirst ? reduced.v : reduced.u, rows);
  });
  return reduced;
}

}  // namespace lowlux
