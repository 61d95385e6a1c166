/*
 * Checks the layers against lists worked out by hand, a plain convolution or the standard library.
 * Inputs and outputs are GappedTensors, and valuesOf reads a result back as one list, channel by
 * channel and row by row, which is the order the expected lists are written in. Where the order of
 * adding is part of the promise the comparison is exact, elsewhere a tolerance allows for
 * rounding. Several cases pass one tensor as both source and destination, so the layers have to
 * cope with overwriting their own input.
 */
#include <gmock/gmock.h>

#include "nn/values/activation.h"
#include "nn/values/softmax.h"
#include "nn/weighted/dense.h"
#include "nn/windows/pooling.h"
#include "support/tensors.h"

namespace lowlux::nn {
namespace {

using test::GappedTensor;
using test::randomValues;
using test::valuesOf;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;

// From 2^24 on, neighbouring floats lie 2 apart, so 16777216 + 1 rounds back to 16777216 and the
// one is lost.
constexpr float kSwallowsOne = 1 << 24;

TEST(Dense, EveryOrderGivesTheProductOfMatrixAndVector) {
  const Shape shape{2, 3, 7};
  const GappedTensor<float> src(shape, randomValues<float>(shape.count(), 1));
  const auto weights = randomValues<float>(4 * shape.count(), 2);
  const float bias[] = {1, 2, 3, 4};
  const FloatFilters filters{weights.data(), bias};
  // A kernel as large as the plane fits in one position, so the convolution yields a single sum
  // per output channel: the product of a matrix row with the whole input, plus its bias.
  const auto expected = test::plainConvolution(src, filters, {shape.size()}, 1, {}, {4, 1, 1});
  for (const DotOrder order :
       {DotOrder::kOneByOne, DotOrder::kFourLanes, DotOrder::kEightFusedLanes}) {
    const GappedTensor<float> dst({2, 1, 2});
    dense(src, filters, order, dst);
    EXPECT_THAT(valuesOf(dst), Pointwise(FloatNear(1e-5), expected));
  }
  // With two groups a channel meets only its own weights: channel 0 the first 21 and bias 1,
  // channel 1 the next 21 and bias 2.
  const GappedTensor<float> dots({2, 1, 1});
  dotPlanes(src, filters, dots);
  EXPECT_THAT(valuesOf(dots),
              Pointwise(FloatNear(1e-5),
                        test::plainConvolution(src, filters, {shape.size()}, 2, {}, dots.shape())));
}

TEST(Pooling, WindowsSeeWhatLiesOutside) {
  const GappedTensor<float> src({1, 3, 3}, {-1, -2, -3, -4, -5, -6, -7, -8, -9});
  // The top padding puts row -1 into the upper windows, and with a step of 2 the right-hand
  // windows reach column 3, which the map does not have either. Only the lower left window lies
  // wholly inside, so its results, -4 and -24, do not depend on the border.
  const Window window{{2, 2}, {2, 2}, {1, 1}, {.top = 1}};
  const GappedTensor<float> dst({1, 2, 2});
  maxPool(src, window, kNeverLargest<float>, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(-1, -3, -4, -6));
  // With the default border the outside counts as 0, which beats the negative values in the three
  // windows that touch it.
  maxPool(src, window, {}, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(0, 0, -4, 0));
  sumPool(src, window, {}, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(-3, -3, -24, -15));
  // Outside places now take the nearest value: the upper right window sees -3 four times, giving
  // -12, and the lower right one -6, -6, -9, -9, giving -30.
  sumPool(src, window, {Border::kRepeat}, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(-6, -12, -24, -30));
}

TEST(Pooling, SumsOverSeveralBandsAreAConvolutionWithOnes) {
  const Shape shape{2, 9, 3000};
  const GappedTensor<float> src(shape, randomValues<float>(shape.count(), 1));
  const Window window{{2, 2}, {3, 1}, {1, 1}, {1, 1, 0, 0}};
  const std::vector<float> ones(8, 1);
  const GappedTensor<float> dst({2, 9, 1000});
  sumPool(src, window, {}, dst);
  // Exact equality of random floats holds only if the bands add the values of a window in the same
  // order as the plain form.
  EXPECT_EQ(valuesOf(dst),
            test::plainConvolution(src, FloatFilters{ones.data()}, window, 2, {}, dst.shape()));
}

TEST(Pooling, GlobalFormsKeepTheirOrderOfAdding) {
  const GappedTensor<float> src({1, 2, 5}, {kSwallowsOne, 1, 1, 1, -kSwallowsOne, 1, 1, 1, 2, 2});
  const GappedTensor<float> dst({1, 1, 1});
  // Lane 0 adds 2^24 and -2^24 to 0, the other lanes hold 1 + 1 each, and the last two values add
  // 4: 10 / 10 = 1.
  globalAverage(src, SumOrder::kFourLanes, dst);
  EXPECT_EQ(*dst.data, 1);
  // One by one, the three ones after 2^24 are lost and -2^24 brings the sum back to 0. What
  // follows adds up to 7, hence 0.7.
  globalAverage(src, SumOrder::kOneByOne, dst);
  EXPECT_EQ(*dst.data, 0.7f);
  globalMaximum(src, dst);
  EXPECT_EQ(*dst.data, kSwallowsOne);
}

TEST(Exponential, FollowsTheLibraryAndKeepsItsEnds) {
  for (float x = -87; x < 88; x += 0.37f) {
    // The ratio bounds the relative error, since the results span dozens of powers of ten. The
    // logarithm below gets a tolerance that grows with its own size.
    EXPECT_NEAR(exp4(x) / std::exp(double{x}), 1, 2e-7) << x;
    EXPECT_NEAR(log4(expExact(x)), x, 2e-7 * (1 + std::abs(x)));
  }
  EXPECT_EQ(exp4(0), 1);
  EXPECT_EQ(exp4(-88), 0);
  // Large inputs saturate at one common value.
  EXPECT_EQ(exp4(1000), exp4(88.4f));
  EXPECT_EQ(log4(1), 0);
  // The result has all bits set, which is a NaN and would compare unequal even to itself, so the
  // bits are compared.
  EXPECT_EQ(std::bit_cast<i32>(log4(0)), -1);
  EXPECT_FLOAT_EQ(pow4(16, 0.75f), 8);
}

TEST(Activation, MapsValuesChannelByChannel) {
  const GappedTensor<float> src({2, 1, 2}, {-2, 7, -4, 3});
  const GappedTensor<float> dst(src.shape());
  const float slopes[] = {0.5f, 2};
  relu(src, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(0, 7, 0, 3));
  relu6(src, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(0, 6, 0, 3));
  leakyRelu(src, slopes, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(-1, 7, -8, 3));
  // A single slope serves both channels: -4 in the second channel becomes -2 here and -8 above.
  leakyRelu(src, {slopes, 1}, dst);
  EXPECT_THAT(valuesOf(dst), ElementsAre(-1, 7, -2, 3));

  // Five values make one group of four and one left over, so both paths of the sigmoid run, in
  // place.
  const GappedTensor<float> run({1, 1, 5}, {0, 1, -100, 100, -1});
  sigmoid(run, Exponential::kPolynomialInFours, run);
  EXPECT_THAT(valuesOf(run), Pointwise(FloatNear(1e-6), {0.5, 0.731059, 0., 1., 0.268941}));
}

TEST(Softmax, NormalisesAlongEachAxisInPlace) {
  const struct {
    Axis axis;
    std::vector<float> expected;
  } kCases[] = {
      {Axis::kChannel, {.5, .75, .2, .5, .5, .25, .8, .5}},
      {Axis::kHeight, {.5, .75, .5, .25, .2, .5, .8, .5}},
      {Axis::kWidth, {.25, .75, .5, .5, .5, .5, .8, .2}},
  };
  for (const auto& [axis, expected] : kCases) {
    const GappedTensor<float> map({2, 2, 2}, {1, 3, 1, 1, 1, 1, 4, 1});
    // Softmax of logarithms gives each value's share of its line, such as 3 / (3 + 1) = .75. The
    // shift by 200 cancels out, but exp(-200) is 0 in float, so a form that does not first bring
    // the line near zero would divide 0 by 0.
    mapValues(map, map, [](float x) { return std::log(x) - 200; });
    softmax(map, axis, Exponential::kPolynomialInFours, LineSum::kOneByOne, map);
    EXPECT_THAT(valuesOf(map), Pointwise(FloatNear(1e-5), expected));
  }
}

TEST(Softmax, OnlyWholeFoursTakeThePolynomial) {
  for (const LineSum order : {LineSum::kLanesFirst, LineSum::kRestFirst}) {
    // The first four values go through the polynomial, where exp4(-88) is 0. The fifth is left
    // over and gets a tiny result above 0, which tells the two paths apart in both orders of
    // summing.
    const GappedTensor<float> row({1, 1, 6}, {0, -88, -88, -88, -88, 0});
    softmax(row, Axis::kWidth, Exponential::kPolynomialInFours, order, row);
    EXPECT_THAT(valuesOf(row), ElementsAre(0.5, 0, 0, 0, testing::Gt(0), 0.5));
  }
}

}  // namespace
}  // namespace lowlux::nn
