/*
 * Checks compressHighlights, which works in place on luma that may exceed 4095. Flat planes
 * bracket the level at which each pipeline begins to compress, and a picture of three bands shows
 * the curve and the detail.
 */
#include "pipelines/tones/highlight_compression.h"

#include <gtest/gtest.h>

#include "support/planes.h"

namespace lowlux::test {
namespace {

constexpr Size kSize{200, 130};

TEST(CompressHighlights, EachPipelineHasItsThreshold) {
  const struct {
    const PipelineTraits& traits;
    // The last level would overflow 32 bits if multiplied by as little as 22.
    int level, expected;
  } cases[] = {{kPipelineA, 4115, 4115},
               {kPipelineA, 4177, 4095},
               {kPipelineB, 4177, 4177},
               {kPipelineB, 4300, 4095},
               {kPipelineA, 100'000'000, 4095}};
  for (const auto& [traits, level, expected] : cases) {
    auto luma = flatPlane<i32>(kSize, level);
    compressHighlights(nullptr, luma, traits);
    EXPECT_TRUE(samePlanes(luma, flatPlane<i32>(kSize, expected), 1)) << level;
  }
}

TEST(CompressHighlights, BendsTheBaseAboveTheKneeAndKeepsItsDetail) {
  auto luma = drawPlane<i32>(kSize, [](int x, int y) {
    if (x < 60) return 500;
    return x < 130 ? 3000 : 6000 + ((x + y) % 2 ? 20 : -20);
  });
  compressHighlights(nullptr, luma, kPipelineA);
  // Counted from a knee near 737 in units of 4096, 6000 lies at 1.285 and 3000 at 0.552, which the
  // curve below takes to 0.438.
  EXPECT_NEAR(luma.at(10, 60), 500, 1);
  // ln(1 + 1.285 k) / k = 0.82 gives k = 1.02, and that curve takes 3000 to 2531.
  EXPECT_NEAR(luma.at(95, 60), 2531, 5);
  // The base ends at 4095 and its detail comes on top, so the result may pass 4095.
  EXPECT_NEAR(luma.at(171, 60), 4095 + 20, 10);
  EXPECT_NEAR(luma.at(171, 60) - luma.at(170, 60), 40, 2);
}

}  // namespace
}  // namespace lowlux::test
