/*
 * Checks fitHighlightGamma, which bends the levels above a knee, in place, to bring the picture's
 * mean to a target. Most of the pictures are two flat halves of which the left keeps its level, so
 * the right one has to make up the mean.
 */
#include "pipelines/tones/highlight_gamma.h"

#include <gtest/gtest.h>

#include "support/planes.h"

namespace lowlux::test {
namespace {

TEST(FitHighlightGamma, MeetsTheTargetWithinTheExponentsLimits) {
  const struct {
    const char* name;
    const PipelineTraits& traits;
    int left, right;  // the picture's halves; the left one never changes
    // Met when (200 + 2600) / 2 = 1400. Out of reach, the right half would need 5940 and stops at
    // 4095.
    float target;
    int expected;
  } cases[] = {
      {"brighter", kPipelineA, 200, 2000, 1400, 2600},
      {"darker", kPipelineB, 512, 2000, 1206, 1900},
      {"held at 1.15", kPipelineA, 256, 2000, 100, 1805},
      {"held at 0.8", kPipelineB, 4095, 2000, 4000, 2286},
      {"out of reach", kPipelineA, 60, 1500, 3000, 4095},
      {"runaway steps", kPipelineB, 0, 4094, 4000, 4094},
      {"nothing above the knee", kPipelineA, 10, 200, 800, 200},
  };
  // More pixels to a level than 16 bits count.
  const Size size{500, 375};
  // Each half puts 250 * 375 = 93750 pixels on one level.
  for (const auto& c : cases) {
    const auto halves = [&](int right) {
      return drawPlane<u16>(size, [&](int x, int) { return x < 250 ? c.left : right; });
    };
    auto luma = halves(c.right);
    fitHighlightGamma(luma, c.target, c.traits);
    EXPECT_TRUE(samePlanes(luma, halves(c.expected))) << c.name;
  }
}

TEST(FitHighlightGamma, ASmallLightDoesNotBurnOutToMakeUpForADarkSky) {
  auto luma = flatPlane<u16>({500, 375}, 100);
  fillPlane(luma.crop({10, 10, 20, 20}), 1000);
  // To bring the mean to 102, the 100 bright pixels would have to rise to 3850.
  fitHighlightGamma(luma, 102, kPipelineA);
  EXPECT_EQ(luma.at(15, 15), 1289);  // the exponent 0.8
}

}  // namespace
}  // namespace lowlux::test
