/*
 * Shrinks byte planes with small binomial filters, and builds one reduced image out of a
 * semi-planar one. The plane functions compute each output row from source rows, in bands or row
 * by row. PyramidReduceStep halves the luma, then smooths or halves the interleaved chroma in a
 * scratch plane and splits it in two.
 */
#include "gloaming/denoise/resample/binomial_reduce.h"

#include "base/owned_plane.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/engine_image.h"
#include "kernels/binomial.h"
#include "kernels/pyramid.h"

namespace lowlux::gloaming {

void Reduce2xParallel(ConstPlane<u8> src, Plane<u8> dst) {
  // Changes only the local view; columns of `dst` beyond half the source width are not written.
  dst.width = std::min(dst.width, src.width / 2);
  forBands({0, dst.height}, [&](Range rows) { pyramidReduceRows(src, dst, rows); });
}

void Reduce2xParallelB(ConstPlane<u8> src, Plane<u8> dst) {
  forBands({0, dst.height}, [&](Range rows) {
    binomialRows<3, 2, 2>(src, dst, rows, {.rows = Border::kMirror, .columns = Border::kRepeat});
  });
}

void Reduce4xParallel(ConstPlane<u8> src, Plane<u8> dst) {
  // A source 10 wide gives 2 samples, and the last is repeated over the rest of the row. With a
  // width of 0 there is nothing to repeat.
  const int width = std::min(dst.width, src.width / 4);
  if (width == 0) return;
  forRows({0, std::min(dst.height, src.height / 4)}, [&](int y) {
    binomialRow<5, 4>(src, y, dst.row(y), width, kMirroredBorders);
    extendRow(dst.row(y), width, 0, dst.width - width, Border::kRepeat);
  });
}

Result PyramidReduceStep(MemoryManager* memory, const ImageRecord& src, ImageRecord dst, int mode) {
  constexpr int kSmallestSmoothed = 6;
  // Chroma of 4:2:0 is already half as wide and high as luma. Left at its size beside halved luma
  // it makes 4:4:4; halved as well, it makes 4:2:0 again.
  const bool keepsChromaSize = mode == 0;
  if (!isSemiPlanar420(src.u32Format) || dst.u32Format != (keepsChromaSize ? kI444 : kI420)) {
    return kUnsupported;
  }
  Reduce2xParallel(lumaOf(src), lumaOf(dst));
  // The luma is done by now, so a small image or absent chroma still counts as success.
  if (keepsChromaSize && (std::min(src.i32Width, src.i32Height) < kSmallestSmoothed ||
                          !src.ppu8Plane[1] || !dst.ppu8Plane[1] || !dst.ppu8Plane[2])) {
    return kOk;
  }

  // An odd width is rounded down, 641 to 640, so that each row holds whole pairs.
  const ConstPlane<u8> pairs = chromaOf(withSize(src, {roundDown(src.i32Width, 2), src.i32Height}));
  const Plane<u8> first = planeOf(dst, 1);
  OwnedPlane<u8> filtered(
      memory, {std::min(2 * first.width, pairs.width), std::min(first.height, pairs.height)});
  if (keepsChromaSize) {
    forBands({0, filtered.height},
             [&](Range rows) { binomialRows<3, 1, 2>(pairs, filtered, rows, kMirroredBorders); });
  } else {
    Reduce2xParallelB(pairs, filtered);
  }
  splitPairs(filtered, first, planeOf(dst, 2));
  return kOk;
}

}  // namespace lowlux::gloaming
