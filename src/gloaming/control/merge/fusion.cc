/*
 * Turns a burst of aligned frames into one picture: ghost maps first, then the merge weighted by
 * them, then an optional second denoising. The same maps feed two uses: singly they are the
 * weights of the merge, and combined they tell the refinement where to act. The combined map is
 * left in the context, and the refinement edits it in place. The ghost maps must be finished
 * before the merge, because `output` may be the reference itself.
 */
#include "gloaming/control/merge/fusion.h"

#include "gloaming/control/ghosts/ghost_maps.h"
#include "gloaming/control/merge/refine.h"
#include "gloaming/control/merge/warp_merge.h"
#include "gloaming/denoise/engine_image.h"

namespace lowlux::gloaming {
namespace {

using GhostMaps = std::vector<OwnedPlane<u8>>;

constexpr double kLeastRefinedShare = 0.0005;
// By the refine's strength index.
constexpr float kRefineStrengths[] = {15, 27, 39, 55, 75, 95, 95};

Result makeGhostMaps(const GloamingContext& context, const Burst& burst, const MotionGridSet& grids,
                     float noiseLevel, const GloamingParams& params, GhostMaps& maps) {
  maps.resize(burst.count());
  for (int i = 0; i < burst.count(); ++i) {
    // The reference's entry stays an empty plane, which is how protect() knows to skip it.
    if (i != burst.refIndex) maps[i] = OwnedPlane<u8>(context.memory, quarterOf(burst.size()));
  }
  const bool atHalfSize = params.ghostMapMode == kGhostMapsAtHalfSize;
  const GhostCriteria criteria{
      LevelTables(noiseLevel, atHalfSize ? kHalfSizeWindowArea : kQuarterSizeWindowArea),
      ghostPrefilterFor(params.refineStrength, params.refineRadius)};
  if (atHalfSize) {
    return GhostMapsPyramid(context.memory, burst, grids, criteria, maps);
  }
  GhostMapsPerFrame(context.memory, burst, grids, criteria, maps);
  return kOk;
}

// Where the guide mask is set, other frames weigh less.
void protect(ConstPlane<u8> guideMask, int tenths, GhostMaps& maps) {
  // With 5 tenths, a guide of 200 caps the weight at 255 - 100 = 155. With 10 tenths the cap is
  // 55, which the merge counts as no weight at all.
  const auto capped = [factor = static_cast<float>(tenths) * 0.1f](u8 weight, u8 guide) {
    return std::min<int>(weight, 255 - truncateTo<u8>(factor * guide));
  };
  for (OwnedPlane<u8>& map : maps) {
    if (!map.empty()) mapSamples(map, capped, map, guideMask);
  }
}

Result refine(GloamingContext& context, const GloamingParams& params, ImageRecord output) {
  const RefineAmount amount{.strength = kRefineStrengths[std::clamp(params.refineStrength, 0, 6)],
                            .chromaSigma = 8 * static_cast<float>(params.refineRadius) + 12};
  // The filters read this copy while they write `output`, and the final blend needs the unrefined
  // picture as well.
  Image merged = makeImage(context.memory, sizeOf(output), output.u32Format);
  if (const Result failure = GloamingImageCopy(output, merged.record)) return failure;
  // A region whose right or bottom edge is not positive selects the whole image.
  if (params.refineRegion.right > 0 && params.refineRegion.bottom > 0) {
    return RefineMergedRegion(context.memory, merged.record, output, context.combinedMap,
                              params.refineRegion, amount);
  }
  return RefineMerged(context.memory, merged.record, output, context.combinedMap,
                      params.refineEnable == 1, amount);
}

}  // namespace

Result FuseAlignedFrames(GloamingContext& context, const Burst& burst, const MotionGridSet& grids,
                         float noiseLevel, const GloamingParams& params, ImageRecord output) {
  GhostMaps maps;
  if (const Result failure = makeGhostMaps(context, burst, grids, noiseLevel, params, maps)) {
    return failure;
  }
  context.combinedMap = OwnedPlane<u8>(context.memory, quarterOf(burst.size()));
  // Combined before protect() lowers the weights, so a protected area is not taken for one that
  // few frames cover.
  const float uncovered =
      CombineGhostMaps(context.memory, maps, burst.refIndex, context.combinedMap);
  if (!context.guideMask.empty() && params.ghostMapMode == kGhostMapsAtQuarterSize &&
      params.protectionStrength > 0) {
    protect(context.guideMask, params.protectionStrength, maps);
  }
  (isP010(output.u32Format) ? WarpMerge16 : WarpMerge8)(burst, maps, grids, output);
  if (!params.refineEnable || uncovered <= kLeastRefinedShare) return kOk;
  return refine(context, params, output);
}

}  // namespace lowlux::gloaming
