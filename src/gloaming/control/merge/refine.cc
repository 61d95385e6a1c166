/*
 * Denoises a merged picture a second time and mixes the result in by the combined map.
 * RefineMerged first clears the map of specks, then filters luma and chroma from `merged` into
 * `output`, and last blends the two pictures in place. RefineMergedRegion runs the same steps on
 * views cropped around a region, after lowering the map towards the crop's borders. Both change
 * the caller's map.
 */
#include "gloaming/control/merge/refine.h"

#include <tuple>

#include "gloaming/control/burst.h"
#include "gloaming/control/filters/mask_blend.h"
#include "gloaming/control/filters/mask_morphology.h"
#include "gloaming/control/merge/refine_chroma.h"
#include "gloaming/denoise/filters/local_filters.h"
#include "gloaming/denoise/filters/range_kernels.h"
#include "gloaming/denoise/modes/multi_scale_bilateral.h"
#include "gloaming/denoise/modes/pyramid_denoise.h"

namespace lowlux::gloaming {
namespace {

// Must be a multiple of 4, since a quarter of it, 8, is the margin in samples of the map.
constexpr int kRegionMargin = 32;  // in pixels
constexpr int kFadeRadius = 4;     // in samples of the map

// Clears specks from the map. Returns the denoiser's weights: neutral on and around what is left,
// and 0 elsewhere.
OwnedPlane<u8> openMap(MemoryManager* memory, Plane<u8> map) {
  // Eroding by 3 and dilating by 7 grows what survives by two samples on each side: a patch 3 wide
  // shrinks to 1 and returns as 7.
  OwnedPlane<u8> weights = mappedPlane<u8>(
      memory, [](u8 value) { return value ? 255 : 0; }, map);
  OwnedPlane<u8> eroded(memory, map.size());
  MaskErode3Parallel8(memory, weights, eroded);
  MaskDilate7Parallel8(memory, eroded, weights);
  forEachSample(
      [](u8& opened, u8& value) {
        // Has to precede the next line: `opened` is still 255 or 0 here, and so keeps a value
        // whole or clears it.
        value &= opened;
        opened &= kNeutralWeight;
      },
      weights.view(), map);
  return weights;
}

Result denoiseLuma(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                   ConstPlane<u8> weights, float strength) {
  // The weights are not used for P010; there the blend by the map alone confines the effect.
  if (isP010(dst.u32Format)) {
    return MultiScaleBilateral10(memory, planeOf<u16>(src, 0), planeOf<u16>(dst, 0), {},
                                 truncateTo<int>(strength), true, 4);
  }
  const float strengths[] = {strength, strength / 2, strength / 4, strength / 8};
  return PyramidDenoiseWeighted(memory, lumaOf(src), lumaOf(dst), weights, 1, strengths);
}

// A failure has written nothing, and the merged chroma is good enough for a picture.
void tryToDenoiseChroma(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                        ConstPlane<u8> weights, float sigma) {
  // After a failure the chroma of `output` still equals that of `merged`, so the later blend
  // leaves it as it is.
  std::ignore = reportingOutOfMemory([&] {
    if (isP010(dst.u32Format)) {
      return RefineChroma10(memory, planeOf<u16>(src, 1), weights, planeOf<u16>(dst, 1), 2, sigma);
    }
    return RefineChroma8(memory, chromaOf(src), weights, chromaOf(dst), 2, sigma);
  });
}

// Edges fall on multiples of 4, so that the crop starts on a whole sample of the map: 101 to 205
// becomes 68 to 240, or less if the image ends sooner. The sums are 64-bit because a region's
// edges may be near the limits of int.
Rect grownInside(const Rect& region, Size size) {
  const auto before = [](i64 edge, int limit) {
    return roundDown(static_cast<int>(std::clamp<i64>(edge - kRegionMargin, 0, limit)), 4);
  };
  const auto after = [](i64 edge, int limit) {
    return std::min(roundUp(static_cast<int>(std::clamp<i64>(edge + kRegionMargin, 0, limit)), 4),
                    limit);
  };
  return {before(region.left, size.width), before(region.top, size.height),
          after(region.right, size.width), after(region.bottom, size.height)};
}

ImageRecord viewOf(ImageRecord image, const Rect& rect) {
  // Interleaved chroma has as many bytes to a row as luma, so one offset serves both planes, and
  // only the row is halved.
  const int leftBytes = rect.left * (isP010(image.u32Format) ? 2 : 1);
  ImageRecord view = withSize(image, rect.size());
  view.ppu8Plane[0] = &lumaOf(image).at(leftBytes, rect.top);
  view.ppu8Plane[1] = &chromaOf(image).at(leftBytes, rect.top / 2);
  return view;
}

Rect insideMargin(Size map) { return interiorOf(map, kRegionMargin / 4); }

void fadeOutMargin(MemoryManager* memory, Plane<u8> map) {
  OwnedPlane<u8> hard(memory, map.size(), 0), soft(memory, map.size());
  fillPlane(hard.crop(insideMargin(map.size())), 255);
  // The step at sample 8 becomes a ramp: samples 0 to 3 get 0, sample 8 about 5/9 of 255, and from
  // sample 12 on the limit is 255.
  BoxMeanParallel8(memory, hard, soft, kFadeRadius);
  mapSamples(
      map, [](u8 value, u8 limit) { return std::min(value, limit); }, map, soft.view());
}

}  // namespace

Result RefineMerged(MemoryManager* memory, const ImageRecord& merged, ImageRecord output,
                    Plane<u8> combinedMap, bool withLuma, RefineAmount amount) {
  const OwnedPlane<u8> weights = openMap(memory, combinedMap);
  const bool isDeep = isP010(output.u32Format);
  if (isDeep || withLuma) {
    if (const Result failure = denoiseLuma(memory, merged, output, weights, amount.strength)) {
      return failure;
    }
  }
  tryToDenoiseChroma(memory, merged, output, weights, amount.chromaSigma);
  (isDeep ? MaskBlend10 : MaskBlend8)(merged, output, combinedMap, output,
                                      {.luma = true, .chroma = true});
  return kOk;
}

Result RefineMergedRegion(MemoryManager* memory, const ImageRecord& merged, ImageRecord output,
                          Plane<u8> combinedMap, const Rect& region, RefineAmount amount) {
  const Rect grown = grownInside(region, sizeOf(output));
  const Rect inMap = Rect::at({grown.left / 4, grown.top / 4}, quarterOf(grown.size()));
  // Both edges of a region beyond the image are clamped to the same limit, which leaves no width
  // or height.
  if (inMap.empty()) return kOk;
  const Plane<u8> map = combinedMap.crop(inMap);
  if (insideMargin(map.size()).empty()) {  // a sliver, which the filters might refuse
    fillPlane(map, 0);
    return kOk;
  }
  fadeOutMargin(memory, map);
  return RefineMerged(memory, viewOf(merged, grown), viewOf(output, grown), map, true, amount);
}

}  // namespace lowlux::gloaming
