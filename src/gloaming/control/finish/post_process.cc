/*
 * Runs the finishing filters over one image in place, each stage working on what the one before it
 * left. The format and size checks come first, so a refused image is untouched. When a guide mask
 * applies, luma is saved after the learned filter and before denoising, then blended back through
 * the mask; the mask therefore undoes the denoising but not the learned filter. A failed denoise
 * skips the last luma stage.
 */
#include "gloaming/control/finish/post_process.h"

#include <functional>

#include "base/map_in_parts.h"
#include "base/owned_plane.h"
#include "gloaming/control/burst.h"
#include "gloaming/control/filters/mask_blend.h"
#include "gloaming/control/finish/denoise_dispatch.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/modes/learned_filter.h"

namespace lowlux::gloaming {
namespace {

void applyLearnedFilter(MemoryManager* memory, int set, Plane<u8> luma) {
  // The filter writes over `luma`, so it needs a separate copy to read from.
  OwnedPlane<u8> unfiltered(memory, luma.size());
  mapInParts(unfiltered.view(), std::identity(), luma);
  LearnedDetailFilter(memory, unfiltered, luma, learnedWeightSet(set));
}

Result denoiseOutsideGuide(MemoryManager* memory, const GloamingParams& params, Plane<u8> guideMask,
                           ImageRecord image) {
  const OwnedPlane<u8> lumaBytes = clonePlane(memory, lumaOf(image));
  // Only the luma pointer and pitch are replaced. Chroma still points into `image`, which does no
  // harm because the blend below is limited to luma.
  ImageRecord before = image;
  before.ppu8Plane[0] = lumaBytes.data;
  before.i32Pitch[0] = lumaBytes.pitch;
  if (const Result failure = GloamingDenoiseDispatch(memory, params, image)) return failure;
  // Strengths of 10 and more leave the mask whole; 4 scales it by 0.4. This overwrites the
  // caller's mask.
  if (params.guideBlendStrength < 10) {
    MaskScaleByFactor(guideMask, guideMask, static_cast<float>(params.guideBlendStrength) / 10);
  }
  (isP010(image.u32Format) ? MaskBlend10 : MaskBlend8)(image, before, guideMask, image,
                                                       {.luma = true});
  return kOk;
}

}  // namespace

Result postProcess(MemoryManager* memory, const GloamingParams& params, Plane<u8> guideMask,
                   ImageRecord image) {
  const bool isDeep = isP010(image.u32Format);
  if (!isDeep && !isSemiPlanar420(image.u32Format)) return kUnsupported;
  if (Rect::of(sizeOf(image)).empty() || !isEven(sizeOf(image))) return kInvalidArgument;

  // A set number out of range means no learned filter, not an error.
  if (!isDeep && params.learnedFilterSet >= 1 && params.learnedFilterSet <= kLearnedWeightSets) {
    applyLearnedFilter(memory, params.learnedFilterSet, lumaOf(image));
  }
  const bool denoises = params.lumaDenoiseStrength != 0 || params.chromaDenoiseStrength != 0;
  // Without denoising there is nothing to undo, and a strength of 0 would scale the mask away, so
  // both skip the luma copy and the blend.
  const bool isGuided = denoises && !guideMask.empty() && params.guideBlendStrength > 0;
  if (const Result failure = isGuided ? denoiseOutsideGuide(memory, params, guideMask, image)
                                      : GloamingDenoiseDispatch(memory, params, image)) {
    return failure;
  }
  return LumaPostDenoiseDispatch(memory, params, image);
}

}  // namespace lowlux::gloaming
