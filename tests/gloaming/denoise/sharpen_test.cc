/*
 * Checks the sharpeners and the detail layers they build on. Small pictures with a single dot or a
 * few steps pin down gains, thresholds and limits by exact numbers. The pyramid boost and the
 * learned filter are too involved for that and are compared with a plain rebuild, the first from
 * the separate operations and the second from a per-sample formula. Several calls write into their
 * own source, so those tests keep a copy or draw the picture anew.
 */
#include "denoise_support.h"
#include "gloaming/denoise/filters/range_filters.h"
#include "gloaming/denoise/modes/coring_sharpen.h"
#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/denoise/modes/learned_filter.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

template <typename T>
OwnedPlane<T> dotOn(int ground, int dot) {
  return drawPlane<T>({7, 7}, [=](int x, int y) { return x == 3 && y == 3 ? dot : ground; });
}

TEST(LumaCoringSharpen, SparesSmallDifferencesAndCapsLargeOnes) {
  // The cap bounds the change: the drop from 153 to 100 is deepened by 7 and no more.
  constexpr Coring kCoring{.gain = 60, .window = 6, .sigma = 7, .cap = 7};
  // Weights of 128 halve the change: 110 gains 1 instead of 2, and 200 gains 3 instead of 6.
  const auto half = flatPlane<u8>({7, 7}, 128);
  const struct {
    int ground, dot, sharpened, atHalfWeight;
  } cases[] = {{100, 100, 100, 100},
               {100, 103, 103, 103},
               {100, 110, 112, 111},
               {148, 200, 206, 203},
               {153, 100, 93, 96}};
  for (const auto& [ground, dot, sharpened, atHalfWeight] : cases) {
    auto src = dotOn<u8>(ground, dot);
    auto dst = flatPlane<u8>(src.size(), 0);
    EXPECT_EQ(LumaCoringSharpen8(nullptr, src, dst, kCoring, {}), kOk);
    EXPECT_EQ(dst.at(3, 3), sharpened);
    EXPECT_EQ(LumaCoringSharpen8(nullptr, src, dst, kCoring, half), kOk);
    EXPECT_EQ(dst.at(3, 3), atHalfWeight);
    // Source and destination must be different planes.
    EXPECT_EQ(LumaCoringSharpen8(nullptr, src, src, kCoring, {}), kUnsupported);
  }
  // The 148 and 200 case times four. The gain is 26 and not 4 * 6, as the finer scale keeps what
  // bytes round away.
  const auto words = dotOn<u16>(592, 800);
  auto dst = flatPlane<u16>(words.size(), 0);
  EXPECT_EQ(LumaCoringSharpen10(nullptr, words, dst, kCoring, {}), kOk);
  EXPECT_EQ(dst.at(3, 3), 826);
}

TEST(LumaMedianBoxSharpen, GainsByMode) {
  const struct {
    int mode, dot, bytes, words;
  } cases[] = {{1, 200, 214, 856},
               {1, 103, 103, 415},
               {2, 200, 250, 1000},
               {2, 103, 109, 436},
               {2, 104, 108, 435}};
  for (const auto& [mode, dot, bytes, words] : cases) {
    // Both depths get the same picture, and the words are four times the bytes. They keep small
    // gains that bytes lose: in mode 1 the dot of 103 stays, but 412 becomes 415.
    auto narrow = dotOn<u8>(100, dot);
    auto wide = dotOn<u16>(400, 4 * dot);
    EXPECT_EQ(LumaMedianBoxSharpen8(nullptr, narrow, mode, 10), kOk);
    EXPECT_EQ(LumaMedianBoxSharpen10(nullptr, wide, mode, 10), kOk);
    EXPECT_EQ(narrow.at(3, 3), bytes);
    EXPECT_EQ(wide.at(3, 3), words);
  }
}

// Steps of 15, 24 and 60 lie 5, 8 and 20 from their box mean.
TEST(LumaMedianBoxSharpen, SteepensSoftStepsAndLeavesHardOnes) {
  // With a single row the box comes down to three columns: 50, 50 and 65 have the mean 55, which
  // is 5 above the middle sample.
  auto steps = planeFromRows<u8>({{50, 50, 65, 65, 65, 89, 89, 89, 149, 149}});
  EXPECT_EQ(LumaMedianBoxSharpen8(nullptr, steps, 1, 10), kOk);
  EXPECT_TRUE(samePlanes(steps, planeFromRows<u8>({{50, 43, 71, 65, 61, 94, 89, 89, 149, 149}})));
}

TEST(DetailLayers, AreTakenAndAddedBack) {
  const auto step = planeFromRows<u8>({{0, 0, 0, 255, 255, 255, 255, 255, 253, 255}});
  auto detail = flatPlane<u8>(step.size(), 0);
  DetailLayer14641Parallel(step, detail);
  // Holds the sample minus its 1-4-6-4-1 blur, plus 128. Just before the step the blur is 5 * 255
  // / 16, about 80, which gives 48. The 253 lies only 1 below its blur and still comes out as 128,
  // so so small a difference is dropped.
  EXPECT_TRUE(
      samePlanes(detail, planeFromRows<u8>({{128, 112, 48, 208, 144, 128, 128, 128, 128, 128}})));

  auto base = planeFromRows<u8>({{100, 100, 100, 100, 100, 100, 250, 5}});
  const auto added = planeFromRows<u8>({{128, 148, 228, 28, 129, 127, 228, 28}});
  // The gain is in 16ths and the limit applies after it: 148 adds 20 * 8 / 16 = 10, and 228 would
  // add 50 but stops at 20. Half a level rounds up, so 129 adds 1 and 127 takes nothing away.
  ScaledDetailAddBack(base, added, base, {.gain = 8, .limit = 20});
  EXPECT_TRUE(samePlanes(base, planeFromRows<u8>({{100, 110, 120, 80, 101, 100, 255, 0}})));
}

TEST(PyramidDetailBoost, AddsEachLevelsCleanedDetailAtFullSize) {
  const LevelBoost boosts[] = {{20, 20}, {10, 3}, {30, 9}};
  auto image = noisyFields({45, 135});
  auto expected = clonePlane(nullptr, image);
  // Built before anything is added, so that each level's detail comes from the unsharpened
  // picture.
  const auto pyramid = BuildLowPassPyramid(nullptr, image, 3);
  RangeFilterWork work(nullptr);
  for (int level = 0; level < 3; ++level) {
    auto detail = madeBy(pyramid[level].size(), [&](auto dst) {
      DetailLayer14641Parallel(pyramid[level], dst);
      // The strength halves with each level: 50, 25, 12.
      RangeWeightedLevelFilter(work, {nullptr, dst}, dst, {}, 2, static_cast<float>(50 >> level));
    });
    // Enlarges one level at a time, because every step needs the exact size of the next finer
    // plane.
    for (int finer = level - 1; finer >= 0; --finer) {
      detail = madeBy(pyramid[finer].size(), [&](auto dst) { PyramidExpand(detail, dst); });
    }
    ScaledDetailAddBack(expected, detail, expected, boosts[level]);
  }
  EXPECT_EQ(PyramidDetailBoost(nullptr, image, boosts, 50, DetailPath::kRange), kOk);
  EXPECT_TRUE(samePlanes(image, expected));
  // This path reports success without a change, and the empty boosts below are refused. The last
  // comparison covers both.
  EXPECT_EQ(PyramidDetailBoost(nullptr, image, boosts, 50, DetailPath{2}), kOk);
  EXPECT_EQ(PyramidDetailBoost(nullptr, image, {}, 50, DetailPath::kRange), kInvalidArgument);
  EXPECT_TRUE(samePlanes(image, expected));
}

TEST(LearnedDetailFilter, MatchesTheObviousForm) {
  Random random;
  LearnedWeightSet weights;
  for (float& weight : weights) weight = static_cast<float>(random.real(-0.2, 0.2));
  weights[232] = 0.9f;
  // Weights are used as whole 256ths, so 0.9 becomes 230.
  const auto q8 = [&](int index) { return static_cast<int>(std::lround(weights[index] * 256)); };

  for (const Size size : {Size{6, 9}, {7, 7}, {41, 40}, {259, 8}}) {
    const auto src = randomPlane<u8>(size, 0, 255);
    const auto expected = drawPlane<u8>(size, [&](int x, int y) -> int {
      // Samples less than 3 from an edge are copied. In 6x9 that is all of them, and in 7x7 all
      // but the centre.
      if (!Rect::at({x - 3, y - 3}, {7, 7}).liesIn(size)) return src.at(x, y);
      int box = 0;
      int units[4] = {};
      for (int i = 0; i < 49; ++i) {
        const int sample = src.at(x - 3 + i % 7, y - 3 + i / 7);
        box += sample;
        // Each of the four units owns 57 weights, laid out in rows of 8 of which the window uses
        // 7. Their output weights follow from 228, and 232 weighs the box mean.
        for (int u = 0; u < 4; ++u) units[u] += sample * q8(57 * u + i / 7 * 8 + i % 7);
      }
      // Both parts are in 4096ths: the mean times 256ths times 16, and below, a unit's 256ths
      // divided by 16 and multiplied by 256ths. A flat 100 with a weight of 230 makes 368000,
      // which rounds to 90.
      int sum = static_cast<int>(static_cast<float>(box * q8(232)) * (1.f / 49) * 16 + 0.5f);
      for (int u = 0; u < 4; ++u) sum += std::max(units[u], 0) / 16 * q8(228 + u);
      return std::clamp((sum + 2048) >> 12, 0, 255);
    });
    auto dst = flatPlane<u8>(size, 0);
    LearnedDetailFilter(nullptr, src, dst, weights);
    EXPECT_TRUE(samePlanes(dst, expected));
  }
}

TEST(LearnedDetailFilter, CompiledSetsKeepFlatAreas) {
  for (int set = 1; set <= kLearnedWeightSets; ++set) {
    for (const u8 level : {0, 64, 128, 255}) {
      const auto flat = flatPlane<u8>({7, 7}, level);
      // The 9 is more than 4 away from every level, so a filter that wrote nothing would fail.
      auto dst = flatPlane<u8>({7, 7}, 9);
      LearnedDetailFilter(nullptr, flat, dst, learnedWeightSet(set));
      EXPECT_NEAR(dst.at(3, 3), level, 4) << "set " << set;
    }
  }
}

}  // namespace
}  // namespace lowlux::gloaming
