/*
 * Checks three steps of tone mapping on small drawn planes: the choice of a target mean, the
 * darkening around strong colour and the lift of a person. Expected values are written out, and
 * several inputs sit right beside a limit.
 */
#include "pipelines/tones/tone_mapping.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux::test {
namespace {

TEST(TargetMeanLuma, MovesFromTheReferenceToTheFrameBelowAsTheSceneBrightens) {
  const struct {
    u8 reference, below;
    double mean;
  } cases[] = {{40, 10, 40}, {100, 20, 60}, {69, 48, 58.40}, {250, 191, 191}, {255, 240, 192}};
  for (const auto& [reference, below, mean] : cases) {
    EXPECT_NEAR(
        255 * targetMeanLuma(flatPlane({3, 2}, reference).view(), flatPlane({3, 2}, below).view()),
        mean, 0.01);
  }
}

TEST(DarkenColourHighlights, DarkensAroundAStrongChannelAndNowhereElse) {
  const Size size{200, 90};
  Frame frame;
  // Red is 224 everywhere, yet x = 150 must keep its 2000. So 224 must not darken, while blue's
  // 225 must.
  frame.colourR = flatPlane<u8>(size, 224);
  frame.colourG = flatPlane<u8>(size, 0);
  frame.colourB = drawPlane<u8>(size, [](int x, int) { return x < 60 ? 225 : 0; });
  auto luma = flatPlane<u16>(size, 2000);
  darkenColourHighlights(nullptr, frame, luma);
  EXPECT_EQ(luma.at(10, 45), 1796);
  // Seven columns beyond the blue area the darkening has faded but not ended.
  EXPECT_NEAR(luma.at(67, 45), 1890, 10);
  EXPECT_EQ(luma.at(150, 45), 2000);
}

TEST(ToneMapLuma, BLiftsThePersonOnlyInABurstThatOvershoots) {
  const struct {
    ListType type;
    bool hasFace;
    int peak, lift;
  } cases[] = {{ListType::kBurst, true, 4096, 321},
               {ListType::kBurst, true, 4095, 0},
               {ListType::kBurst, false, 4096, 0},
               {ListType::kStillFrames, true, 4096, 0}};
  for (const auto& [type, hasFace, peak, lift] : cases) {
    TestCapture test(kPipelineB, {0}, {}, TestCapture::kSmallestFrame, kNv21, type);
    if (hasFace) test.capture.personWeight = planeFromRows<u8>({{0, 64, 128, 255, 255}});
    // 2457 is 0.6 of 4095, so the last argument is the mean of the five samples. A weight of 64
    // earns half the lift (321 / 2 = 160), while 128 already earns all of it.
    const auto toned = toneMapLuma(
        test.capture, planeFromRows<i32>({{2457, 2457, 2457, 2457, peak}}), (4 * 0.6 + 1) / 5);
    EXPECT_TRUE(samePlanes(
        toned, planeFromRows<int>({{2457, 2457 + lift / 2, 2457 + lift, 2457 + lift, 4095}})));
  }
}

}  // namespace
}  // namespace lowlux::test
