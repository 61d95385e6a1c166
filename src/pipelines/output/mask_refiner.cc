/*
 * Fits weight lines to the picture's texture and the edge mask, then refines the pixels in
 * parallel. The lines are complete before the first row is overwritten.
 */
#include "pipelines/output/mask_refiner.h"

#include "base/parallel.h"
#include "pipelines/output/refiner_blocks.h"
#include "pipelines/output/refiner_weights.h"

namespace lowlux {

void refineMask(MemoryManager* memory, ImageRecord picture, ConstPlane<u8> edgeMask,
                const RefinerSettings& settings) {
  const RefineMaps maps = prepareRefineMaps(memory, picture);
  const OwnedPlane<u8> weights = buildWeightMask(memory, maps, edgeMask, settings);
  const WeightLines lines = fitWeightLines(memory, maps.luma, weights);
  const BlockRefiner refiner(memory, settings);
  // A block row is two luma rows and their chroma row, so parts never write the same row.
  parallelFor({0, picture.i32Height / 2}, partsFor(sizeOf(picture)),
              [&](Range blockRows) { refiner.refineMaskRows(picture, lines, blockRows); });
}

}  // namespace lowlux
