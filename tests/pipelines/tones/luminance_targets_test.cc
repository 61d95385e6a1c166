/*
 * Checks the two functions that turn fused luma with four extra bits into levels up to 4095, in
 * place: normaliseShadowLuma and mapLuminanceTargets. Small synthetic planes pin down the black
 * level, the clamps and the pull on blown areas.
 */
#include "pipelines/tones/luminance_targets.h"

#include <gtest/gtest.h>

#include "support/planes.h"

namespace lowlux::test {
namespace {

constexpr Size kSize{60, 50};

TEST(NormaliseShadowLuma, WithoutDarkPixelsOnlyDropsFourBitsAndClamps) {
  // 32760 / 16 is 2047.5 and drops to 2047; 70000 would give 4375 and is held at 4095.
  auto fused = planeFromRows<i32>({{-500, 15, 16, 32760, 65520, 70000}});
  normaliseShadowLuma(nullptr, flatPlane<u8>(fused.size(), 100).view(), fused);
  EXPECT_TRUE(samePlanes(fused, planeFromRows<i32>({{0, 0, 1, 2047, 4095, 4095}})));
}

TEST(NormaliseShadowLuma, TakesOffAVeilThatTheReferenceDoesNotHave) {
  // (800 - b) / (4095 - b) = 20 / 255 gives b = 519.
  auto fused = planeFromRows<i32>({{800 * 16, 500 * 16, 70000}});
  // The clamp to 4095 comes before b is taken off, so 70000 ends at 4095 - 519 = 3576.
  normaliseShadowLuma(nullptr, planeFromRows<u8>({{20, 100, 100}}).view(), fused);
  EXPECT_TRUE(samePlanes(fused, planeFromRows<i32>({{281, 0, 3576}})));
}

TEST(MapLuminanceTargets, BlackIsTheDarkestLevelButForAHundredthOfUndershoots) {
  const struct {
    // Of 3000 samples, 31 below zero are passed over and 32 are not; black then falls to -200 and
    // the rest rises to 1200. At the upper end black stops at 300.
    int darkLevel, darkPixels, black;
  } cases[] = {{100, 1, 100}, {900, 1, 300}, {-200, 31, 0}, {-200, 32, -200}};
  const auto luma = flatPlane<u8>(kSize, 100);
  for (const auto& [darkLevel, darkPixels, black] : cases) {
    auto fused = flatPlane<i32>(kSize, 1000 * 16);
    std::fill_n(fused.row(0), darkPixels, darkLevel * 16);
    mapLuminanceTargets(nullptr, luma, luma, fused, kPipelineA.tones);
    EXPECT_EQ(fused.at(0, 0), std::max(darkLevel - black, 0));
    EXPECT_EQ(fused.at(30, 30), 1000 - black) << darkPixels << " at " << darkLevel;
  }
}

TEST(MapLuminanceTargets, ABlownCornerIsDrawnUpToThePicturesTargetAndLessSoInB) {
  const auto map = [](const PipelineTraits& traits) {
    const Size size{480, 250};
    const auto luma =
        drawPlane<u8>(size, [](int x, int y) { return x < 60 && y < 25 ? 255 : 150; });
    auto fused = drawPlane<i32>(size, [](int x, int) { return x < 150 ? 3000 * 16 : 4000 * 16; });
    // One black sample keeps the black level at 0; otherwise it would be 300, and 4000 would come
    // out as 3700.
    fused.at(299, 99) = 0;
    mapLuminanceTargets(nullptr, luma, luma, fused, traits.tones);
    return fused;
  };
  const auto a = map(kPipelineA), b = map(kPipelineB);
  EXPECT_EQ(a.at(280, 50), 4000);
  EXPECT_GT(a.at(5, 5), 4000);
  // A rise of 1024 in A would be one of 800 in B.
  EXPECT_EQ(b.at(5, 5), 3000 + (a.at(5, 5) - 3000) * 200 / 256);
}

}  // namespace
}  // namespace lowlux::test
