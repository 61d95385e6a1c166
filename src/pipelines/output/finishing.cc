/*
 * Denoises, refines and sharpens the composed picture in place. The denoiser and the sharpening
 * change luma alone, while the refiner gets the whole image.
 */
#include "pipelines/output/finishing.h"

#include "core/denoise/block_denoiser.h"
#include "imagelib/filters/unsharp_mask.h"
#include "pipelines/output/mask_refiner.h"

namespace lowlux {

void finishPicture(Capture& capture) {
  constexpr int kSharpenRadius = 3;
  const CoreParams& params = capture.params;
  // The composed record has the output's size, but only capture.size of it was painted.
  ImageRecord picture = withSize(capture.picture, capture.size);
  const Plane<u8> luma = lumaOf(picture);
  const float sigma = static_cast<float>(params.lBlockDenoiseSigma);

  // Exactly one of the two denoiser calls runs; in this place, the refiner derives its weights
  // from denoised luma.
  if (capture.traits.road.denoisesBeforeRefining) denoiseBlocks(capture.memory, luma, sigma);
  refineMask(capture.memory, picture, capture.edgeMask,
             {.gain = capture.traits.composition.refinerGain,
              .threshold = capture.meanRgbLevel,
              .contrast = params.lCurveContrast,
              .brightness = params.lBrightness});
  if (!capture.traits.road.denoisesBeforeRefining) denoiseBlocks(capture.memory, luma, sigma);
  wicken::sharpenUnsharpMask(capture.memory, luma, luma, kSharpenRadius, params.lSharpness);
}

}  // namespace lowlux
