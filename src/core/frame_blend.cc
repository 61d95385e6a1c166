/*
 * Blends later frames into the first, in bands of luma rows that run side by side. Each luma row
 * is blended on its own, and each even one brings along the chroma row it shares with the odd row
 * after it.
 */
#include "core/frame_blend.h"

#include "base/parallel.h"
#include "base/plane_ops.h"

namespace lowlux {

void blendLumaRow(const u8* luma, const u8* weights, u8* picture, int width) {
  mapRow(picture, width, blendValue, picture, luma, weights);
}

void blendChromaRow(const u8* pairs, const u8* weights, u8* picture, int width) {
  const int pairCount = width / 2;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < pairCount; ++x) {
    // Both bytes of a pair take one weight: x = 3 blends bytes 6 and 7 by weights[6].
    const u8 weight = weights[2 * x];
    picture[2 * x] = blendValue(picture[2 * x], pairs[2 * x], weight);
    picture[2 * x + 1] = blendValue(picture[2 * x + 1], pairs[2 * x + 1], weight);
  }
}

void blendRows(const ImageRecord& frame, ConstPlane<u8> weights, const ImageRecord& picture,
               Range rows) {
  const ConstPlane<u8> luma = lumaOf(frame);
  const ConstPlane<u8> chroma = chromaOf(frame);
  const Plane<u8> pictureLuma = lumaOf(picture);
  const Plane<u8> pictureChroma = chromaOf(picture);
  for (int y = rows.begin; y < rows.end; ++y) {
    blendLumaRow(luma.row(y), weights.row(y), pictureLuma.row(y), weights.width);
    // Rows 4 and 5 share chroma row 2; blending it for both would apply the frame twice.
    if (y % 2 != 0) continue;
    blendChromaRow(chroma.row(y / 2), weights.row(y), pictureChroma.row(y / 2), weights.width);
  }
}

void blendFramesByMasks(std::span<const ImageRecord> frames,
                        std::span<const ConstPlane<u8>> weights) {
  const Size size = sizeOf(frames[0]);
  parallelFor({0, size.height}, partsFor(size), [&](Range rows) {
    for (std::size_t k = 1; k < frames.size(); ++k)
      blendRows(frames[k], weights[k], frames[0], rows);
  });
}

}  // namespace lowlux
