/*
 * Checks two corrections made in place on a luma plane that holds 256 steps per level.
 * blendNeuralMaskRegion mixes in the reference according to the person mask, and fitFaceToneCurve
 * derives a gamma from the face's mean and applies it to the whole plane.
 */
#include "pipelines/faces/face_tones.h"

#include <gtest/gtest.h>

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

ReducedFrame flatFrame(Size size, u8 level) {
  // The same level in both precisions: 16 steps per level in the first plane, whole levels in the
  // second.
  return {flatPlane<i16>(size, 16 * level), flatPlane<u8>(size, level), {}, {}};
}

TEST(BlendNeuralMaskRegion, TakesTheReferenceOnThePersonOnly) {
  constexpr Size kSize{256, 90};
  const auto person = drawPlane<u8>(kSize, [](int x, int) { return x < 96 ? 128 : 0; });
  auto luma = flatPlane<i32>(kSize, 100 * 256);
  blendNeuralMaskRegion(nullptr, flatFrame(kSize, 150), person, luma);
  EXPECT_NEAR(luma.at(0, 45), 150 * 256, 128);
  // The mask's hard edge is softened, so the first sample beyond it gets about half of each: (150
  // + 100) / 2 = 125.
  EXPECT_NEAR(luma.at(96, 45), 125 * 256, 5 * 256);
  EXPECT_NEAR(luma.at(255, 45), 100 * 256, 128);
}

TEST(BlendNeuralMaskRegion, DimsANearlyWhiteReferenceWhereThePersonIsUncertain) {
  constexpr Size kSize{64, 48};
  // A weight of 64 is half of 128, so the result is the mean of the level taken and 100. Reference
  // 243 counts as 239 and ends at 169.5, below the 171 that 242 gives.
  for (const auto& [reference, taken] : {std::pair{242, 242}, {243, 239}}) {
    auto luma = flatPlane<i32>(kSize, 100 * 256);
    blendNeuralMaskRegion(nullptr, flatFrame(kSize, reference), flatPlane<u8>(kSize, 64).view(),
                          luma);
    EXPECT_TRUE(samePlanes(luma, flatPlane<i32>(kSize, (taken + 100) * 128), 8));
  }
}

TEST(FitFaceToneCurve, BringsTheFaceToItsMeanInTheReference) {
  constexpr Size kSize{320, 240};  // more samples than a 16-bit bin could count
  // Eight rows are 2560 samples, the fewest that still count as a face here; with seven the curve
  // stays at gamma 1.
  constexpr int kAll = 240, kSmallest = 8;
  const struct {
    int faceRows, faceQ8, reference;
    double gamma;
  } cases[] = {
      {kAll, 128 * 256, 136, 0.9125},
      {kSmallest, 128 * 256, 120, 1.0931},
      {kSmallest - 1, 128 * 256, 120, 1},
      {kAll, 128 * 256, 250, 0.8},
      {kAll, 128 * 256, 20, 1.15},
      {kAll, 65535, 200, 1},
      {kAll, 16, 255, 0.8},
  };
  // The gamma is log(reference) / log(face) on a scale of 0 to 1: for 136 against 128, log 0.5314
  // / log 0.5001 = 0.9125. The cases hold it between 0.8 and 1.15, and a face at full white, whose
  // logarithm is 0, leaves it at 1.
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    auto mask = drawPlane<u8>(kSize, [&](int, int y) { return y < c.faceRows ? 129 : 128; });
    auto luma = flatPlane<i32>(kSize, c.faceQ8);
    const auto probes = {39 * 256, 48 * 256, 200 * 256};
    std::ranges::copy(probes, luma.row(kAll - 1));
    // The probes must not count towards the face's mean. The curve still reaches them, since it is
    // not limited to the mask.
    std::fill_n(mask.row(kAll - 1), probes.size(), 0);

    fitFaceToneCurve(flatPlane<u8>(kSize, c.reference).view(), mask, luma);

    const auto curve = [&](int level) { return std::pow(level * 16 / 4095.0, c.gamma) * 65535; };
    EXPECT_EQ(luma.at(0, kAll - 1), 39 * 256);
    // The curve fades in above the shadows: level 39 is untouched, 48 gets half of it and 200 all
    // of it.
    EXPECT_NEAR(luma.at(1, kAll - 1), (48 * 256 + curve(48)) / 2, 4);
    EXPECT_NEAR(luma.at(2, kAll - 1), curve(200), 16);
  }
}

}  // namespace
}  // namespace lowlux
