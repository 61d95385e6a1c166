/*
 * Lays weighted frames over frames[0], which is both the bottom layer and the result. Within a
 * band of rows the frames go in ascending order, since each is blended with what the earlier ones
 * left.
 */
#include "core/fusion/frame_blend.h"

#include "base/parallel.h"
#include "base/plane_ops.h"
#include "kernels/byte_pair.h"

namespace lowlux {

void blendLumaRow(const u8* luma, const u8* weights, u8* picture, int width) {
  // The picture is the lower operand and also the target: 100 under 200 at weight 64 gives (12800
  // + 6400) / 128 = 150.
  mapRow(picture, width, blendValue, picture, luma, weights);
}

void blendChromaRow(const u8* pairs, const u8* weights, u8* picture, int width) {
  const int pairCount = width / 2;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < pairCount; ++x) {
    const BytePair below = loadPair(picture, x);
    const BytePair above = loadPair(pairs, x);
    const u16 weight = loadPair(weights, x).even;
    storePair(picture, x, blendValue(below.even, above.even, weight),
              blendValue(below.odd, above.odd, weight));
  }
}

void blendRows(const ImageRecord& frame, ConstPlane<u8> weights, ImageRecord picture, Range rows) {
  const ConstPlane<u8> luma = lumaOf(frame);
  const ConstPlane<u8> chroma = chromaOf(frame);
  const Plane<u8> pictureLuma = lumaOf(picture);
  const Plane<u8> pictureChroma = chromaOf(picture);
  for (int y = rows.begin; y < rows.end; ++y) {
    blendLumaRow(luma.row(y), weights.row(y), pictureLuma.row(y), weights.width);
    if (y % 2 != 0) continue;
    blendChromaRow(chroma.row(y / 2), weights.row(y), pictureChroma.row(y / 2), weights.width);
  }
}

void blendFramesByMasks(std::span<ImageRecord> frames, std::span<const ConstPlane<u8>> weights) {
  // There must be a frame 0, and its size sets the rows that are blended in all the others.
  const Size size = sizeOf(frames[0]);
  parallelFor({0, size.height}, partsFor(size), [&](Range rows) {
    for (std::size_t k = 1; k < frames.size(); ++k)
      blendRows(frames[k], weights[k], frames[0], rows);
  });
}

}  // namespace lowlux
