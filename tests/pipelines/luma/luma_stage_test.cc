/*
 * Runs processLuma on captures with a prepared tonedLuma and weight maps, then reads fusedLuma and
 * edgeMask. The input has 16 steps per level and the output whole levels, so fractions turn into
 * dither that the tests reproduce with their own random generator. Further cases cover the added
 * detail, which depends on the frame with the highest weight, and the return to the reference on a
 * face.
 */
#include "pipelines/luma/luma_stage.h"

#include <gtest/gtest.h>

#include "base/minimal_standard_random.h"
#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using namespace test;

// A capture whose fused luma is lumaQ4(x, y), taken entirely from the frame `chosen`.
struct FusedCapture : TestCapture {
  template <typename Formula>
  FusedCapture(const PipelineTraits& traits, const std::vector<float>& evs, int chosen,
               Formula lumaQ4)
      : TestCapture(traits, evs) {
    capture.tonedLuma = drawPlane<u16>(capture.workSize(), lumaQ4);
    for (int k = 0; k < capture.activeCount(); ++k) {
      // A lead of one step is enough to make a frame the chosen one.
      capture.frames[k].weightMap = flatPlane<u8>(capture.workSize(), k == chosen ? 112 : 111);
    }
  }
};

double meanOf(ConstPlane<u8> plane) {
  double sum = 0;
  forEachSample([&](u8 sample) { sum += sample; }, plane);
  return sum / plane.size().area();
}

TEST(LumaStage, LiftsShadowsAndDithersFlatLevels) {
  const struct {
    const PipelineTraits& traits;
    int lumaQ4, expectedQ8;
  } cases[] = {
      {kPipelineA, 0, 0},
      {kPipelineA, 48 * 16, 54 * 256},
      {kPipelineB, 48 * 16, 12902},  // 48 * 1.05
      {kPipelineA, 100 * 16 + 4, 100 * 256 + 64},
      {kPipelineB, 4095, 255 * 256},
  };
  // Pipeline B lifts 48 by 1.05 to 12902 / 256, which is 50 and 102 / 256. A sample thus becomes
  // 51 when its random number is below 102, and 50 otherwise.
  for (const auto& c : cases) {
    FusedCapture scene(c.traits, {0}, 0, [&](int, int) { return c.lumaQ4; });
    processLuma(scene.capture);
    MinimalStandardRandom random;
    const auto expected = drawPlane<u8>(scene.capture.workSize(), [&](int, int) {
      // One number is drawn per sample, even where no fraction remains. The comparison is exact,
      // so the stage has to draw in the same order from a generator in the same starting state.
      return c.expectedQ8 / 256 + (c.expectedQ8 % 256 > int(random.below<256>()));
    });
    EXPECT_TRUE(samePlanes(scene.capture.fusedLuma, expected)) << "level " << c.lumaQ4;
    // Dither on a flat area must not pass for texture.
    EXPECT_EQ(meanOf(scene.capture.edgeMask), 0);
  }
}

TEST(LumaStage, DrawsNoiseForRowsPaddedToFourSamples) {
  TestCapture scene(kPipelineA, {0}, {}, {1296, 720});
  Capture& capture = scene.capture;
  capture.tonedLuma = flatPlane<u16>({162, 90}, 100 * 16 + 8);
  capture.reference().weightMap = flatPlane<u8>({162, 90}, 128);
  processLuma(capture);
  MinimalStandardRandom random;
  // Rows of 162 samples use up 164 random numbers. Without the two spare draws the sequence would
  // be shifted from the second row on.
  const auto padded =
      drawPlane<u8>({164, 90}, [&](int, int) { return 100 + (random.below<256>() < 128); });
  EXPECT_TRUE(samePlanes(capture.fusedLuma, padded.crop({0, 0, 162, 90})));
}

TEST(LumaStage, AddsMoreDetailTheDarkerTheChosenFrame) {
  const struct {
    const PipelineTraits& traits;
    int chosen;
    double gain;
  } cases[] = {{kPipelineA, 2, 1},
               {kPipelineA, 1, 1.1},
               {kPipelineA, 0, 1.16},
               {kPipelineB, 1, 1.12},
               {kPipelineB, 0, 1.3}};
  for (const auto& c : cases) {
    // Stripes two samples wide, 150 at x = 80 and 160 at x = 82. Their difference of 10 grows with
    // the gain, to 11.6 at 1.16.
    const auto stripes = [](int x, int) { return 16 * (x / 2 % 2 ? 160 : 150); };
    FusedCapture scene(c.traits, {-2, -1, 0}, c.chosen, stripes);
    processLuma(scene.capture);
    const auto stripe = [&](int x) {
      // Averaging 180 samples evens out the dither, which is what allows a tolerance of 0.2.
      return meanOf(scene.capture.fusedLuma.crop({x, 0, x + 2, 90}));
    };
    EXPECT_NEAR(stripe(82) - stripe(80), 10 * c.gain, 0.2);
    EXPECT_EQ(scene.capture.edgeMask.at(80, 45), 255);
  }
}

TEST(LumaStage, OnlyPipelineALeadsAFaceBackToTheReference) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    const auto stripes = [](int x, int) { return 16 * (x / 2 % 2 ? 160 : 150); };
    FusedCapture scene(*traits, {-1, 0}, 1, stripes);
    Capture& capture = scene.capture;
    const Size size = capture.workSize();
    capture.personWeight = flatPlane<u8>(size, 128);
    // Pipeline A alone gets a face area; in B the stripes keep their mean of 155.
    if (traits == &kPipelineA) capture.faceArea = flatPlane<u8>(size, 255);
    // The two planes disagree by 15 / 16 of a level on purpose. A mean within 0.2 of 120 shows
    // that this fraction does not reach the result.
    capture.reference().work = {
        flatPlane<i16>(size, 120 * 16 + 15), flatPlane<u8>(size, 120), {}, {}};
    processLuma(capture);
    EXPECT_NEAR(meanOf(capture.fusedLuma), traits == &kPipelineA ? 120 : 155, 0.2);
    // The stripes would count as texture, but the person covers the whole plane.
    EXPECT_EQ(meanOf(capture.edgeMask), 0);
  }
}

}  // namespace
}  // namespace lowlux
