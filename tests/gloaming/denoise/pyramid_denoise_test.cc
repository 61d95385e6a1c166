/*
 * Checks the pyramid denoisers against a plain walk from the coarsest level to the finest, and
 * checks the rules on strengths, maps, guides and level counts. At a level the plane is filtered,
 * the change against the unfiltered level is taken, enlarged and added to the next finer level,
 * which is filtered in turn. Strengths are listed from the finest level, so index 0 belongs to the
 * full size.
 */
#include "gloaming/denoise/modes/pyramid_denoise.h"

#include "denoise_support.h"
#include "gloaming/denoise/filters/range_filters.h"
#include "gloaming/denoise/modes/multi_scale_bilateral.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr Size kSize{70, 67};

OwnedPlane<u8> denoised(const Plane<u8>& src, ConstPlane<u8> guide, std::vector<float> strengths,
                        int variant = 2, PyramidMode mode = PyramidMode::kLineBlend) {
  return madeBy(src.size(), [&](auto work) {
    EXPECT_EQ(PyramidDenoise(nullptr, src, guide, work, strengths, variant, mode), kOk);
  });
}

OwnedPlane<u8> weighted(const Plane<u8>& src, ConstPlane<u8> map, std::vector<float> strengths) {
  return madeBy(src.size(), [&](auto dst) {
    EXPECT_EQ(PyramidDenoiseWeighted(nullptr, src, dst, map, 1, strengths), kOk);
  });
}

// Both denoisers against a walk down the pyramid with their own level filter.
TEST(PyramidDenoisers, CarryEachLevelsChangeDown) {
  auto src = noisyFields({70, 270});
  const auto map = randomPlane<u8>(levelSize(src.size(), 2), 1, 255);
  const auto levels = BuildLowPassPyramid(nullptr, src, 3);
  const auto maps = BuildLowPassPyramid(nullptr, map, 3);
  // Takes the level filter as an argument, so one walk serves as the model for both denoisers.
  const auto walk = [&](auto filter) {
    auto plane = clonePlane(nullptr, levels[2]);
    for (int level = 2;; --level) {
      // The strength halves with each coarser level: 40, 20 and 10, the same values that are
      // passed as lists below.
      plane = madeBy(plane.size(),
                     [&](auto dst) { filter(plane, dst, maps[level], 40.f / (1 << level)); });
      if (level == 0) return plane;
      // Keeps only what the filter changed. Expanding the filtered plane itself would lose the
      // finer level's detail.
      BandDetailOp(plane, levels[level], plane);
      plane = madeBy(levels[level - 1].size(), [&](auto dst) { PyramidExpand(plane, dst); });
      BandAddBackOp(levels[level - 1], plane, plane);
    }
  };

  RangeFilterWork work(nullptr);
  EXPECT_TRUE(samePlanes(weighted(src, map, {40, 20, 10}),
                         walk([&](const auto& noisy, auto dst, auto mask, float strength) {
                           RangeWeightedLevelFilter(work, {nullptr, noisy}, dst, mask, 1, strength);
                         })));

  const auto expected = walk([](const auto& noisy, auto dst, auto mask, float strength) {
    BlockRangeFilterLevel8(noisy, dst, mask, strength);
  });
  auto dst = flatPlane<u8>(src.size(), 0);
  const float strengths[] = {40, 20, 10};
  EXPECT_EQ(MultiScaleBilateralMainLevels8(nullptr, src, dst, map, strengths), kOk);
  EXPECT_TRUE(samePlanes(dst, expected));
  // Here a single strength of 40 must lead to the same three levels. It runs last because it
  // writes over src.
  EXPECT_EQ(MultiScaleBilateral8(nullptr, src, src, map, 40, true, 3), kOk);
  EXPECT_TRUE(samePlanes(src, expected));
}

// In the first size the coarsest level is too low to use its mask. In the second, finer levels have
// rows below the coarsest mask's last one.
TEST(PyramidDenoiseWeighted, ANeutralMapIsNoMap) {
  for (const Size size : {Size{64, 300}, {64, 568}}) {
    const auto src = noisyFields(size);
    // A map value of 64 stands for a factor of one, so the result must equal that of an empty map.
    const auto neutral = flatPlane<u8>(levelSize(size, 2), 64);
    EXPECT_TRUE(
        samePlanes(weighted(src, neutral, {40, 20, 10, 5}), weighted(src, {}, {40, 20, 10, 5})));
  }
}

TEST(PyramidDenoisers, LevelsWithoutStrengthPassTheSourceOn) {
  const auto src = noisyFields(kSize);
  EXPECT_TRUE(samePlanes(weighted(src, {}, {0}), src));
  // Strengths at coarser levels do not help once the two finest are zero.
  EXPECT_TRUE(samePlanes(weighted(src, {}, {0, 0, 9, 9}), src));
  // A zero at index 2 ends the list, so the 9 behind it has no effect. The zero at index 0 does
  // not.
  EXPECT_TRUE(samePlanes(denoised(src, src, {0, 9, 0, 9}), denoised(src, src, {0, 9})));
  // A zero at index 1 gives back the source although index 0 has a strength. In variant 4 a zero
  // at index 2 does the same.
  EXPECT_TRUE(samePlanes(denoised(src, src, {9, 0, 9, 9}), src));
  EXPECT_TRUE(samePlanes(denoised(src, src, {9, 9, 0, 9}, 4), src));
  EXPECT_TRUE(samePlanes(denoised(src, src, {9, 9}, 4), denoised(src, src, {9, 9})));
  // A mode outside the known ones returns kOk and writes nothing, which leaves the 99s that madeBy
  // fills its plane with.
  EXPECT_TRUE(samePlanes(denoised(src, src, {9, 9}, 2, PyramidMode{5}), flatPlane<u8>(kSize, 99)));
}

TEST(PyramidDenoise, AGuideOfItsOwnIsNotCorrected) {
  const auto src = noisyFields(kSize);
  // Drawn by the same call as src, so it differs in storage and not in content. Two levels give
  // the same result either way, and from three on it matters whether the guide is the source plane
  // itself.
  const auto twin = noisyFields(kSize);
  EXPECT_TRUE(samePlanes(denoised(src, twin, {9, 9}), denoised(src, src, {9, 9})));
  EXPECT_FALSE(samePlanes(denoised(src, twin, {9, 9, 9}), denoised(src, src, {9, 9, 9})));
}

TEST(PyramidDenoisers, RefuseMoreThanFourLevels) {
  const auto src = noisyFields(kSize);
  auto dst = flatPlane<u8>(kSize, 0);
  // The strengths are zero, so the refusal must come from the count and precede the shortcut for
  // levels without strength.
  const float five[5] = {};
  EXPECT_EQ(PyramidDenoise(nullptr, src, src, dst, five, 2, {}), kInvalidArgument);
  EXPECT_EQ(PyramidDenoiseWeighted(nullptr, src, dst, {}, 1, five), kInvalidArgument);
  EXPECT_EQ(MultiScaleBilateral8(nullptr, src, dst, {}, 9, false, 5), kInvalidArgument);
}

}  // namespace
}  // namespace lowlux::gloaming
