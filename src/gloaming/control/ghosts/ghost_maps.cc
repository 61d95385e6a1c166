/*
 * Makes ghost maps by reducing and smoothing a frame, warping it onto the equally reduced
 * reference and comparing the two. The pyramid way works at half size and reuses three images for
 * the whole burst, so its frames must go one after another. The other way works at quarter size
 * and gives each frame its own images, so frames can run in parallel against a shared, read-only
 * reference. In both, an image whose content is no longer needed serves as scratch for the next
 * step.
 */
#include "gloaming/control/ghosts/ghost_maps.h"

#include "base/parallel.h"
#include "gloaming/control/ghosts/ghost_kernels.h"
#include "gloaming/control/ghosts/ghost_warps.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/resample/binomial_reduce.h"
#include "gloaming/denoise/resample/block_resample.h"

namespace lowlux::gloaming {
namespace {

Image smoothedQuarter(MemoryManager* memory, const ImageRecord& frame, ImageRecord scratch,
                      const GhostPrefilter& prefilter) {
  // Chroma arrives at half the luma resolution, so halving it while luma is quartered brings the
  // three planes to one size, hence I444.
  Image quarter = makeImage(memory, quarterOf(sizeOf(frame)), kI444);
  const auto plane = [&](int p) { return planeOf(quarter.record, p); };
  if (isP010(frame.u32Format)) {
    Downscale4x4Parallel(planeOf<u16>(frame, 0), plane(0), 1);
    Downscale2x2ChromaParallel(planeOf<u16>(frame, 1), plane(1), plane(2));
  } else {
    Downscale4x4ParallelB(lumaOf(frame), plane(0), 1);
    Downscale2x2ChromaParallelB(chromaOf(frame), plane(1), plane(2));
  }
  GhostPrefilterImage(memory, quarter.record, scratch, prefilter);
  return quarter;
}

Result makeSmoothedHalf(MemoryManager* memory, const ImageRecord& frame, ImageRecord half,
                        ImageRecord scratch, const GhostPrefilter& prefilter) {
  constexpr int kToI420 = 1;
  if (const Result failure = PyramidReduceStep(memory, frame, half, kToI420)) return failure;
  GhostPrefilterImage(memory, half, scratch, prefilter);
  return kOk;
}

// A plane has the map's size or twice that. Uses up `warped` and `scratch`.
void compare(MemoryManager* memory, ImageRecord warped, const ImageRecord& reference,
             ImageRecord scratch, const LevelTables& tables, Plane<u8> map) {
  DifferenceSums sums;
  for (int p = 0; p < 3; ++p) {
    const Plane<u8> differences = planeOf(scratch, p), spread = planeOf(warped, p);
    sums[p] = OwnedPlane<u16>(memory, map.size());
    // The differences must be complete in `scratch` before the maximum is written over `warped`,
    // which they are taken from.
    AbsDiffClampParallel8(planeOf(warped, p), planeOf(reference, p), differences);
    if (differences.size() == map.size()) {
      Max3x3PlaneParallel8(memory, differences, spread);
      BoxSum3x3Parallel8(memory, spread, sums[p]);
    } else {
      Max5x5Parallel8(memory, differences, spread);
      BoxSum6x6Down2Parallel8(memory, spread, sums[p]);
    }
  }
  GhostMapCombine(sums, tables, map);
}

}  // namespace

Result GhostMapsPyramid(MemoryManager* memory, const Burst& burst, const MotionGridSet& grids,
                        const GhostCriteria& criteria, std::span<OwnedPlane<u8>> maps) {
  const auto makeHalf = [&] { return makeImage(memory, burst.size().halved(), kI420); };
  Image reference = makeHalf(), frame = makeHalf(), warped = makeHalf();
  const auto reduce = [&](int i, ImageRecord half) {
    // `warped` lends its memory for smoothing, since its content is not needed until the next warp
    // overwrites it.
    return makeSmoothedHalf(memory, burst.frames[i], half, warped.record, criteria.prefilter);
  };
  // The reference is reduced once and must stay intact through the loop, so it is never passed as
  // scratch.
  if (const Result failure = reduce(burst.refIndex, reference.record)) return failure;
  for (int i = 0; i < burst.count(); ++i) {
    if (i == burst.refIndex) continue;
    // Stops at the first failure; maps of earlier frames are then filled and later ones are not.
    if (const Result failure = reduce(i, frame.record)) return failure;
    WarpHalfByGrid(frame.record, grids.frames[i], warped.record, grids.step);
    compare(memory, warped.record, reference.record, frame.record, criteria.tables, maps[i]);
  }
  return kOk;
}

void GhostMapsPerFrame(MemoryManager* memory, const Burst& burst, const MotionGridSet& grids,
                       const GhostCriteria& criteria, std::span<OwnedPlane<u8>> maps) {
  // The scratch image is a temporary that lives until this statement ends, long enough for the
  // smoothing.
  const Image reference =
      smoothedQuarter(memory, burst.reference(),
                      makeImage(memory, quarterOf(burst.size()), kI444).record, criteria.prefilter);
  runParts(burst.count(), [&](int i) {
    if (i == burst.refIndex) return;
    GhostMapFrame(memory, burst.frames[i], grids.frames[i], grids.step, reference.record, criteria,
                  maps[i]);
  });
}

void GhostMapFrame(MemoryManager* memory, const ImageRecord& frame, const MotionGrid& grid,
                   int gridStep, const ImageRecord& reference, const GhostCriteria& criteria,
                   Plane<u8> map) {
  Image warped = makeImage(memory, sizeOf(reference), kI444);
  // `warped` is scratch here and becomes the warp's target on the next line; `quarter` in turn
  // becomes scratch for the comparison once it has been warped.
  Image quarter = smoothedQuarter(memory, frame, warped.record, criteria.prefilter);
  WarpQuarterByCells(quarter.record, grid, warped.record, gridStep);
  compare(memory, warped.record, reference, quarter.record, criteria.tables, map);
}

}  // namespace lowlux::gloaming
