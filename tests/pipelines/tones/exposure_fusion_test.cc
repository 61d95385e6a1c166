/*
 * Checks the way from exposures to toned luma: fuseExposures followed by mapTones on the same
 * capture, and blendShadows on its own. prepare stands in for the earlier stages and has to run
 * first; a test then gives regions to certain frames through regionOwner. The frames are
 * synthetic, so the detail, level and weights at a given place can be foretold from the frame that
 * should supply them.
 */
#include "pipelines/tones/exposure_fusion.h"

#include <gtest/gtest.h>

#include <numeric>

#include "pipelines/test_capture.h"
#include "pipelines/tones/tone_mapping.h"

namespace lowlux::test {
namespace {

// Fills in what the earlier stages leave, from luma(frame, x, y) and weight(frame, x).
void prepare(Capture& capture, auto luma, auto weight) {
  const Size size = capture.workSize();
  // The last active frame becomes the reference, so the tests list their EVs in rising order.
  capture.refIndex = capture.activeCount() - 1;
  capture.regionOwner = flatPlane(size, kNoOwner);
  for (int k = 0; k < capture.activeCount(); ++k) {
    Frame& frame = capture.frames[k];
    frame.work.luma = drawPlane<u8>(size, [&](int x, int y) { return luma(k, x, y); });
    frame.work.lumaQ4 = drawPlane<i16>(size, [&](int x, int y) { return 16 * luma(k, x, y); });
    frame.weightMap = drawPlane<u8>(size, [&](int x, int) { return weight(k, x); });
    // Equal colour planes make the frames grey.
    for (auto* colour : {&frame.colourR, &frame.colourG, &frame.colourB}) {
      *colour = clonePlane(nullptr, frame.work.luma);
    }
  }
}

int stripeContrast(const Capture& capture, int x, int y) {
  // The odd row less the even row of one pair: y = 45 compares rows 45 and 44. It is positive when
  // the odd row is brighter.
  return capture.tonedLuma.at(x, y | 1) - capture.tonedLuma.at(x, y & ~1);
}

TEST(FuseExposures, EveryPlaceShowsTheDetailOfItsOwnFrame) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    TestCapture test(*traits, {-2, -1, 0});
    Capture& capture = test.capture;
    // Only frame 0 has stripes on the right, where the others are blown. On the left, frame 1's
    // stripes run against the reference's.
    const auto luma = [](int k, int x, int y) {
      if (x >= 100) return k == 0 ? 150 + y % 2 * 10 : 255;
      return std::array{20, 44 - y % 2 * 4, 80 + y % 2 * 10}[k];
    };
    // Frame 1 has no weight anywhere, so it can only show through the region it owns.
    prepare(capture, luma, [](int k, int x) { return k == (x >= 100 ? 0 : 2) ? 128 : 0; });
    fillPlane(capture.regionOwner.crop({10, 10, 40, 40}), 1);
    fillPlane(capture.regionOwner.crop({10, 50, 40, 80}), 0);

    fuseExposures(capture);
    mapTones(capture);

    // Stripes of 10 levels in 255 come to 10 * 4095 / 255 = 160 on the output's scale.
    EXPECT_NEAR(stripeContrast(capture, 70, 45), 160, 40);
    EXPECT_NEAR(stripeContrast(capture, 140, 45), 160, 40);
    EXPECT_NEAR(stripeContrast(capture, 25, 65), 0, 20);
    EXPECT_LT(stripeContrast(capture, 25, 25), -50);
    EXPECT_GT(capture.tonedLuma.at(140, 45), capture.tonedLuma.at(70, 45) + 500);
    for (int k = 0; k < 3; ++k) {
      // Fusion rewrites the weights in an owned region, 255 for the owner and 0 for the others. At
      // (70, 45), which has no owner, they stay.
      EXPECT_EQ(capture.frames[k].weightMap.at(25, 25), k == 1 ? 255 : 0);
      EXPECT_EQ(capture.frames[k].weightMap.at(70, 45), k == 2 ? 128 : 0);
    }
  }
}

TEST(FuseExposures, TheFrameBelowTheReferenceFillsItsGhostRegionsBrightened) {
  // 4096 * (12 / 256) ^ exponent, less a black level of 300, of which B takes 200 / 256.
  // The gamma fit leaves such dark tones alone.
  for (const auto& [traits, expected] : {std::pair{&kPipelineA, 226}, {&kPipelineB, 120}}) {
    TestCapture test(*traits, {-1, 0});
    // The weights go to the reference alone, so frame 0 shows only by owning the whole picture.
    // Without brightening, its 12 would come to 192, below either black level.
    prepare(
        test.capture, [](int k, int, int) { return k == 0 ? 12 : 40; },
        [](int k, int) { return k * 128; });
    fillPlane(test.capture.regionOwner, 0);
    fuseExposures(test.capture);
    mapTones(test.capture);
    EXPECT_NEAR(test.capture.tonedLuma.at(80, 45), expected, 2);
  }
}

TEST(FuseExposures, FlatPicturesKeepTheirLevelWithOneFrameAndWithTwenty) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    // Level 100 must come out near 1605 and level 0 near 0, so no step may add an offset of its
    // own.
    for (const auto& [count, level] : {std::pair{1, 0}, {1, 100}, {20, 0}}) {
      std::vector<float> evs(count);
      std::iota(evs.begin(), evs.end(), 0);
      TestCapture test(*traits, evs);
      prepare(
          test.capture, [level](int, int, int) { return level; }, [](int, int) { return 128; });
      fuseExposures(test.capture);
      mapTones(test.capture);
      EXPECT_NEAR(test.capture.tonedLuma.at(80, 45), level * 4095 / 255, 2) << count << " frames";
    }
  }
}

TEST(BlendShadows, FadesIntoTheRescaledShadowsBelow800) {
  // The dark samples add up to 2080 and 1040.
  auto luma = planeFromRows<i32>({{0, 400, 800, 880, 881}});
  // The 881 and its 999 are left out of the sums. The factor is 2080 / 1040 = 2, and at 400 the
  // shadows weigh three quarters: 0.75 * 602 + 0.25 * 400 = 551.5.
  blendShadows(planeFromRows<i32>({{50, 301, 300, 389, 999}}).view(), luma);
  EXPECT_TRUE(samePlanes(luma, planeFromRows<i32>({{100, 552, 800, 880, 881}})));
}

TEST(BlendShadows, LeavesAPictureWithFewDarkSamplesOrBlackShadows) {
  // Only 2 of the 45 samples are dark, too few for the shadows to be blended in.
  auto luma = drawPlane<i32>({45, 1}, [](int x, int) { return x < 2 ? 100 + x * 200 : 2000; });
  const auto before = clonePlane(nullptr, luma);
  blendShadows(flatPlane<i32>(luma.size(), 50).view(), luma);
  EXPECT_TRUE(samePlanes(luma, before));

  // Here the whole picture is dark, but the shadows add up to 0, so there is no factor to scale
  // them by.
  auto dark = flatPlane<i32>({4, 4}, 100);
  blendShadows(flatPlane<i32>(dark.size(), 0).view(), dark);
  EXPECT_TRUE(samePlanes(dark, flatPlane<i32>(dark.size(), 100)));
}

}  // namespace
}  // namespace lowlux::test
