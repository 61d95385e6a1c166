/*
 * Checks finishPicture against the same steps called by hand: block denoising before or after the
 * mask refinement, as the pipeline's traits say, and sharpening last. Both sides begin with equal
 * noise, and the settings reach the steps through CoreParams and the capture.
 */
#include "pipelines/output/finishing.h"

#include "core/denoise/block_denoiser.h"
#include "imagelib/filters/unsharp_mask.h"
#include "pipelines/output/mask_refiner.h"
#include "pipelines/test_capture.h"

namespace lowlux::test {
namespace {

Image noisyPicture(Size size) {
  Image image = *wicken::imageCreate(nullptr, size, kNv21);
  // The default seed gives the same noise on each call, which the comparison relies on.
  Random random;
  for (u8& sample : image.pixels) sample = random.between(110, 150);
  return image;
}

TEST(Finishing, EachPipelineKeepsItsOrderWithinTheRoundedSize) {
  constexpr Size kOutput{140, 100}, kRounded{128, 96};
  CoreParams params{};
  params.lBrightness = 20;
  params.lCurveContrast = 40;
  params.lSharpness = 30;
  params.lBlockDenoiseSigma = 3;
  for (const auto& [traits, gain] : {std::pair{kPipelineA, 30}, {kPipelineB, 25}}) {
    TestCapture test(traits, {0, 0}, params, kOutput);
    Capture& capture = test.capture;
    const Image noisy = noisyPicture(kOutput);
    // The record points into `noisy`, so finishing changes its pixels although it is const.
    capture.picture = noisy.record;
    capture.edgeMask = randomPlane<u8>(capture.workSize(), 0, 255);
    capture.meanRgbLevel = 90;
    finishPicture(capture);

    Image expected = noisyPicture(kOutput);
    ImageRecord painted = withSize(expected.record, kRounded);
    if (traits.road.denoisesBeforeRefining) denoiseBlocks(nullptr, lumaOf(painted), 3);
    refineMask(nullptr, painted, capture.edgeMask,
               {.gain = gain, .threshold = 90, .contrast = 40, .brightness = 20});
    if (!traits.road.denoisesBeforeRefining) denoiseBlocks(nullptr, lumaOf(painted), 3);
    wicken::sharpenUnsharpMask(nullptr, lumaOf(painted), lumaOf(painted), 3, 30);
    // Compares the full 140 x 100, so samples outside 128 x 96 must be left alone.
    EXPECT_TRUE(std::ranges::equal(noisy.pixels, expected.pixels)) << gain;
  }
}

}  // namespace
}  // namespace lowlux::test
