/*
 * Runs single stages of a detail filter on tiny planes and compares them with numbers that can be
 * worked out by hand. Inputs are flat, a step, a ramp or one bright column, so an expected value
 * leads back to its formula. The stages are called one at a time; only the line kernel test hands
 * one stage's output, the derivative, to the next. Where a plane is both source and destination,
 * in-place use is tested too.
 */
#include "gloaming/threaded/blends.h"
#include "gloaming/threaded/detail_layers.h"
#include "gloaming/threaded/directional_filter.h"
#include "gloaming/threaded/edge_mask.h"
#include "gloaming/threaded/line_kernels.h"
#include "gloaming/threaded/resampling.h"
#include "support/planes.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

template <typename T>
OwnedPlane<T> one(int value) {
  return flatPlane<T>({1, 1}, static_cast<T>(value));
}

TEST(DetailAddBacks, ScaleLimitRoundAndNeverWrap) {
  const struct {
    int sample, detail;
    // The first number scales the detail in sixteenths and the second limits the result: 32 * 32 /
    // 16 = 64, cut to 2, turns 100 into 102. A scaled -8 / 16 rounds to 0, while -9 / 16 takes off
    // 1.
    LevelBoost boost;
    int in8Bits, in10Bits, halfMasked;
  } cases[] = {
      {100, 32, {16, 255}, 132, 132, 116}, {100, 32, {32, 2}, 102, 102, 102},
      {100, -8, {1, 9}, 100, 100, 100},    {100, -9, {1, 9}, 99, 99, 100},
      {3, -128, {16, 100}, 0, 0, 0},       {255, 127, {255, 3000}, 255, 1020, 255},
      {100, 50, {0, 9}, 100, 100, 100},
  };
  for (const auto& c : cases) {
    // Level planes hold detail as bytes around 128, so -128 is stored as 0. The limit comes after
    // the mask: 64 halved to 32 and then cut to 2 still gives 102, not 101.
    const auto level = one<u8>(c.detail + 128), half = one<u8>(128);
    const auto detail = one<i16>(c.detail);
    auto a = one<u8>(c.sample), b = one<u8>(c.sample), masked = one<u8>(c.sample);
    auto wideA = one<u16>(c.sample), wideB = one<u16>(c.sample);
    LevelDetailAddBack8(level, a, c.boost);
    DetailAddBack8(detail, b, c.boost);
    LevelDetailAddBack10(level, wideA, c.boost);
    DetailAddBack10(detail, wideB, c.boost);
    addMaskedLevelDetail<u8>(level, half, masked, c.boost);
    EXPECT_EQ((std::array<int, 5>{*a.data, *b.data, *wideA.data, *wideB.data, *masked.data}),
              (std::array{c.in8Bits, c.in8Bits, c.in10Bits, c.in10Bits, c.halfMasked}));
  }
}

TEST(DetailLayers, AreDifferences) {
  const auto image = drawPlane<u8>({5, 5}, [](int x, int y) { return x == 2 && y == 2 ? 255 : 0; });
  auto detail = flatPlane<i16>({5, 5}, 0);
  DetailExtractBands<u8>(nullptr, image, detail);
  // The numbers fit an image minus its blur with weights 16, 24 and 36 out of 256: 255 - 255 * 36
  // / 256 rounds to 219.
  EXPECT_TRUE(samePlanes(detail.crop({1, 1, 3, 3}), planeFromRows<i16>({{-16, -24}, {-24, 219}})));

  const auto a = planeFromRows<u8>({{10, 3, 5}}), b = planeFromRows<u8>({{3, 10, 5}});
  const Plane<i16> out = detail.crop({0, 0, 3, 1});
  PlaneDifferenceBand8(a, b, out, {0, 1});
  EXPECT_TRUE(samePlanes(out, planeFromRows<i16>({{6, -7, 0}})));
}

TEST(WeightedBlend, RaisesTheWeightOfValuesFarFromTheirMean) {
  auto values = planeFromRows<i16>({{13, 14, 21, -100, -100, 2000}});
  auto means = planeFromRows<i16>({{0, 0, 0, -50, -90, 0}});
  auto weights = planeFromRows<i16>({{40, 40, 40, 64, 64, 128}});
  // Weights count in 128ths: 13 * 40 / 128 gives 4, but 14 already comes out as 7, half of it. At
  // 50 from its mean -100 is kept whole; at 10 from its mean it keeps 64 / 128 and ends at -95.
  // 2000 is cut to 1023.
  WeightedBlendBands(values, {weights, means}, values);
  EXPECT_TRUE(samePlanes(values, planeFromRows<i16>({{4, 7, 15, -100, -95, 1023}})));
}

TEST(EdgeMaskStage, RampsAroundAStepInEitherDirection) {
  constexpr int kProfile[] = {0, 0, 0, 57, 242, 255, 255, 242, 57, 0, 0, 0};
  for (const bool across : {true, false}) {
    const auto src =
        drawPlane<u8>({12, 12}, [=](int x, int y) { return (across ? x : y) < 6 ? 0 : 255; });
    auto mask = flatPlane<u8>({12, 12}, 9);
    ASSERT_EQ(EdgeMaskStage(nullptr, src, mask, 200), kOk);
    EXPECT_TRUE(samePlanes(
        mask, drawPlane<u8>({12, 12}, [&](int x, int y) { return kProfile[across ? x : y]; })));
    // A plane of two rows gets a cleared mask and still kOk; sample (5, 5) held 255 until this
    // call.
    ASSERT_EQ(EdgeMaskStage(nullptr, src.rows({5, 7}), mask.rows({5, 7}), 200), kOk);
    EXPECT_EQ(mask.at(5, 5), 0);
  }
}

TEST(LinearStretch8, FollowsItsLineAlsoWhenThatIsAStep) {
  // Halves round up, 1 + 7 * 99 / 6 = 116.5 giving 117, and the line continues past its end
  // points. With both x at 50 there is no slope: inputs below 50 take the low point's y, the rest
  // the high point's.
  const struct {
    Point<int> low, high;
    std::vector<u8> in, out;
  } cases[] = {
      {{25, 0}, {200, 255}, {25, 26, 27, 112, 113, 199, 255}, {0, 1, 3, 127, 128, 254, 255}},
      {{0, 1}, {6, 100}, {0, 7, 13}, {1, 117, 216}},
      {{50, 255}, {50, 0}, {49, 50, 51}, {255, 0, 0}},
  };
  for (const auto& c : cases) {
    auto plane = planeFromRows<u8>({c.in});
    LinearStretch8(plane, plane, c.low, c.high);
    EXPECT_TRUE(samePlanes(plane, planeFromRows<u8>({c.out})));
  }
}

TEST(Upsampling, KeepsNegativeValuesAndStaysInsideTheSource) {
  const auto src = planeFromRows<i16>({{-512, -448}, {-384, -320}});
  auto fourfold = flatPlane<i16>({11, 9}, 0), twofold = flatPlane<i16>({5, 5}, 0);
  Upsample4xParallel10(src, fourfold);
  // The factors count eighths of the source steps, 64 across and 128 down. Column 2 lies one
  // eighth in and column 5 seven eighths; past the last source sample its value repeats.
  EXPECT_TRUE(samePlanes(fourfold, drawPlane<i16>({11, 9}, [](int x, int y) {
                           return -512 + 8 * std::clamp(2 * x - 3, 1, 8) +
                                  16 * std::min(2 * y + 1, 8);
                         })));
  Upsample2xThreaded10(src, twofold);
  EXPECT_TRUE(samePlanes(twofold, drawPlane<i16>({5, 5}, [](int x, int y) {
                           return -512 + 32 * std::min(x, 2) + 64 * std::min(y, 2);
                         })));
}

TEST(DirectionalStats, WeighEachLineAndRoundNegativeMeansByColumn) {
  const Size size{18, 9};
  const auto values = drawPlane<i16>(size, [](int, int y) { return y == 0 ? -13 : 0; });
  const auto guide = drawPlane<u8>(size, [](int, int y) { return 2 * y; });
  std::array<OwnedLinePlanes, 4> owned;
  for (auto& line : owned) line = {nullptr, size};
  DirectionalStatsBands<i16, u8>(values, guide, 20, {owned[0], owned[1], owned[2], owned[3]});
  for (int d = 0; d < 4; ++d) {  // down the ramp the variance is 26.7
    EXPECT_EQ(owned[d].weights.at(4, 4), d == 0 ? 0 : 73);
    // Values do not vary along a row, so columns 11 and 12 see equal lines; the differing results
    // come from the column alone.
    EXPECT_EQ(owned[d].means.at(11, 4), 0);
    EXPECT_EQ(owned[d].means.at(12, 4), d == 0 ? 0 : -1);
  }
}

TEST(DirectionalCombine, LeavesOutLinesFarAboveTheCalmest) {
  std::array<OwnedLinePlanes, 4> owned;
  for (int d = 0; d < 4; ++d) {
    owned[d] = {nullptr, {9, 9}};
    // 74 lies 64 above the least weight, 10, and still counts; 75 drops out.
    fillPlane(owned[d].weights, std::array{10, 60, 74, 75}[d]);
    fillPlane(owned[d].means, 100 * d);
  }
  owned[1].means.at(8, 8) = 1000;  // an end of its line; the other corners are not
  owned[1].means.at(0, 8) = 1000;
  OwnedLinePlanes out(nullptr, {9, 9});
  DirectionalCombineBands({owned[0], owned[1], owned[2], owned[3]}, out);
  EXPECT_EQ(out.weights.at(4, 4), 30);  // calmness 879, 294 and 187
  EXPECT_EQ(out.means.at(4, 4), 114);
}

TEST(LineKernels, GiveTheirExactValues) {
  const FiveTaps row{{1, 0}, {2, 0}};
  const auto src = drawPlane<u8>({9, 9}, [](int x, int) { return x == 4 ? 10 : 0; });
  auto derivative = flatPlane<i16>({9, 9}, 0);
  DirectionalTapFilter<u8>(src, row, {{-1, -4, 10, -4, -1}, 16}, derivative);
  EXPECT_TRUE(
      samePlanes(derivative.rows({2, 3}), planeFromRows<i16>({{0, 0, -1, -3, 6, -3, -1, 0, 0}})));
  auto free = flatPlane<i16>({9, 9}, 0);
  DirectionalTapFilter<u8>(src, {{{-2, 1}, {-1, -2}, {0, 0}, {0, 2}, {1, 0}}},
                           {{1, 2, 4, 8, 16}, 1}, free);
  EXPECT_TRUE(
      samePlanes(free.rows({2, 3}), planeFromRows<i16>({{0, 0, -8, 168, 128, 28, 18, 0, 0}})));

  OwnedLinePlanes stats(nullptr, {9, 9}), smoothed(nullptr, {9, 9});
  LineStatsThreaded<u8>(src, derivative, row, stats);
  EXPECT_TRUE(samePlanes(stats.weights, flatPlane<i16>({9, 9}, 66)));

  fillPlane(stats.weights, 128);
  fillPlane(stats.means, -4);
  LineSmoothThreaded(stats, row, smoothed);
  // Constant planes come back at two thirds: 128 gives 85.3 and -4 gives -2.67, rounded to 85 and
  // -3.
  EXPECT_TRUE(samePlanes(smoothed.weights, flatPlane<i16>({9, 9}, 85)));
  EXPECT_TRUE(samePlanes(smoothed.means, flatPlane<i16>({9, 9}, -3)));
}

}  // namespace
}  // namespace lowlux::gloaming
