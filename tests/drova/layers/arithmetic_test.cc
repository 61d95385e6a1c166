// Activations, affine layers, normalisations and the element-wise layer.
#include <numeric>

#include "drova/layers/layer_case.h"

namespace lowlux::drova::layer_test {
namespace {

constexpr bool kAlsoInPlace = true;
// Allowed difference where exp, pow or a root takes part, since the expected values are worked out
// in double and the layers give float.
constexpr float kRounding = 2e-6f;

// Five channels make two tasks, and planes of nine values leave a rest and a gap.
constexpr nn::Shape kShape{5, 3, 3};
// Shared by mapped and sumOver, which read it directly, so what they give is right only for layers
// that take this map as their input.
const Map kIn = randomMap(kShape);

// Of formula(channel, value of kIn).
Map mapped(FunctionRef<double(int, double)> formula) {
  // The row and the column are dropped, so a formula can depend on the channel and the value but
  // not on the place within a plane.
  return drawMap(kShape, [&](int c, int y, int x) { return formula(c, kIn.at(c, y, x)); });
}

// The sum of term(value) over the places of kIn for which counts(c, y, x) holds.
double sumOver(FunctionRef<bool(int, int, int)> counts, double (*term)(double)) {
  double sum = 0;
  for (int i = 0; i < kShape.count(); ++i) {
    // Splits the flat index into channel, row and column. This relies on the 3 x 3 planes of
    // kShape: i = 14 is channel 1, row 4 % 3 = 1, column 2.
    if (counts(i / 9, i / 3 % 3, i % 3)) sum += term(kIn.values[i]);
  }
  return sum;
}

double square(double value) { return value * value; }

// The count of slopes is taken from the vector itself, so a wrong count can be tested by passing a
// vector of the wrong length.
Layer relu(i32 type, Values slopes, const Map& in) {
  return {DROVA_LAYER_RELU, PST_DROVARELUPARAM{type, i32(slopes.size()), kept(slopes)}, {in}};
}

Layer dropOut(float factor, const Map& in) {
  return {DROVA_LAYER_DROPOUT, PST_DROVADROPOUTPARAM{factor}, {in}};
}

TEST(Activations, MapEachValue) {
  // Type 2 takes one slope for each channel of a map but one for each value of a vector: -2 * 8 =
  // -16 and -4 * 16 = -64 below.
  const Values slopes = {1, 2, 4, 8, 16};
  const Map vector = vectorOf({-1, 3, 7.5, -2, -4});
  const Map leaky = mapped([&](int c, double v) { return v < 0 ? slopes[c] * v : v; });
  const Map sigmoids = mapped([](int, double v) { return 1 / (1 + std::exp(-v)); });
  // Types 0 and 5 are given a slope of 9 that must not show in the result: type 0 gives 0 for
  // negative values, and type 5 also cuts 7.5 down to 6. Dropout is a plain product with its
  // factor, so a factor of 1 returns the input.
  expectResults(
      {
          {"relu", relu(0, {9}, kIn), {mapped([](int, double v) { return std::max(v, 0.0); })}},
          {"a slope for each channel", relu(2, slopes, kIn), {leaky}},
          {"a slope for each value", relu(2, slopes, vector), {vectorOf({-1, 3, 7.5, -16, -64})}},
          {"one slope", relu(1, {0.5}, vector), {vectorOf({-0.5, 3, 7.5, -1, -2})}},
          {"up to 6", relu(5, {9}, vector), {vectorOf({0, 3, 6, 0, 0})}},
          {"sigmoid", {DROVA_LAYER_SIGMOID, {}, {kIn}}, {sigmoids}, kRounding},
          {"dropout", dropOut(0.5, kIn), {mapped([](int, double v) { return v / 2; })}},
          {"dropout by 1", dropOut(1, kIn), {kIn}},
          {"dropout, vector", dropOut(2, vector), {vectorOf({-2, 6, 15, -4, -8})}},
      },
      kAlsoInPlace);
}

TEST(Activations, SigmoidOfAVector) {
  // 100 and -100 lie so far out that the results are 1 and 0 within the rounding. The direct call
  // must give the same values by default, in the plain C variant and in tasks.
  const OwnedImage in(vectorOf({0, 1, -1, 100, -100, 2}));
  const Values expected = {0.5, 0.7310586, 0.2689414, 1, 0, 0.8807971};
  for (const Execution how : {Execution{}, {Variant::kC}, {.iTaskMode = kInTasks}}) {
    const OwnedImage out(vectorOf(Values(6)));
    EXPECT_EQ(dvSigmoidVec(in, out, how), kOk);
    EXPECT_THAT(out.values(), testing::Pointwise(testing::FloatNear(kRounding), expected));
    // An output of one value for six inputs is refused, whichever way the routine is run.
    EXPECT_EQ(dvSigmoidVec(in, OwnedImage(vectorOf({0})), how), 52);
  }
}

// The codes used below rise by 256 with each dimension of the input and by 1 with each axis: 512
// and 513 are the two axes of a matrix, 768 to 770 the three of a map.
Layer softmax(i32 code, const Map& in) {
  return {DROVA_LAYER_SOFTMAX, PST_DROVASOFTMAXPARAM{code}, {in}};
}

TEST(Softmax, RunsAlongEachAxis) {
  // Expected softmax of kIn along axis 0 (channels), 1 (rows) or 2 (columns). For a matrix one
  // channel is drawn, so c stays 0 and the sums use the first plane of kIn.
  const auto along = [](int axis, i32 dims) {
    const auto probability = [&](int c, int y, int x) {
      // Holds for the places that share the other two coordinates with (c, y, x), which is the
      // line that the probabilities are normalised over.
      const auto inLine = [&](int k, int v, int u) {
        return (axis == 0 || k == c) && (axis == 1 || v == y) && (axis == 2 || u == x);
      };
      return std::exp(kIn.at(c, y, x)) / sumOver(inLine, [](double v) { return std::exp(v); });
    };
    return drawMap({dims == kMap ? 5 : 1, 3, 3}, probability, dims);
  };
  const Map matrix = randomMap({1, 3, 3}, 1, kMatrix);  // the first plane of kIn
  // exp(-203) is 0 in float, so dividing the exponentials as they are would give 0 / 0. The shares
  // depend on differences alone: with 201 + 2 added, the sum is 2 * (1 + e + e^2) = 22.21 and the
  // first share 1 / 22.21 = 0.04502.
  const Map far = vectorOf({-203, -202, -201, -203, -202, -201});
  const Map shares = vectorOf({0.04502, 0.12236, 0.33262, 0.04502, 0.12236, 0.33262});
  expectResults(
      {
          {"256", softmax(256, far), {shares}, 1e-5f},
          {"512", softmax(512, matrix), {along(1, kMatrix)}, kRounding},
          {"513", softmax(513, matrix), {along(2, kMatrix)}, kRounding},
          {"768", softmax(768, kIn), {along(0, kMap)}, kRounding},
          {"769", softmax(769, kIn), {along(1, kMap)}, kRounding},
          {"770", softmax(770, kIn), {along(2, kMap)}, kRounding},
      },
      kAlsoInPlace);
  // 771 is one past the last axis of a map, and 768 is meant for a map but gets a matrix. Both
  // stand among the results and not among the refusals, with expected maps that have a shape but
  // no values.
  expectResults({{"no such axis", softmax(771, kIn), {{kShape}}},
                 {"another's axis", softmax(768, matrix), {{matrix.shape}}}});
}

Layer batchNorm(Values addends, Values factors, const Map& in) {
  return {DROVA_LAYER_BN, PST_DROVABNPARAM{kept(addends), kept(factors)}, {in}};
}

// Takes the factors before the addends, the other way round from batchNorm. That is why the tests
// swap a and b between the two.
Layer scale(i32 biasTerm, Values factors, Values biases, const Map& in) {
  return {DROVA_LAYER_SCALE, PST_DROVASCALEPARAM{biasTerm, kept(factors), kept(biases)}, {in}};
}

TEST(Affine, HasCoefficientsForEachChannelOrValue) {
  // Batch norm and scale must agree on a + b * v. For the vector this gives 1 + 0.5 * 2 = 2, 2 - 3
  // = -1, 3 + 2 * 4 = 11, 4 + 0 = 4 and 5 + 4 * 6 = 29. Without the bias term the biases are still
  // passed but must have no effect.
  const Values a = {1, 2, 3, 4, 5}, b = {0.5, -1, 2, 0, 4};
  const Map both = mapped([&](int c, double v) { return a[c] + b[c] * v; });
  const Map vector = vectorOf({2, 3, 4, 5, 6});
  expectResults(
      {
          {"batch norm", batchNorm(a, b, kIn), {both}},
          {"batch norm, vector", batchNorm(a, b, vector), {vectorOf({2, -1, 11, 4, 29})}},
          {"scale", scale(1, b, a, kIn), {both}},
          {"scale, vector", scale(1, b, a, vector), {vectorOf({2, -1, 11, 4, 29})}},
          {"no bias", scale(0, b, a, kIn), {mapped([&](int c, double v) { return b[c] * v; })}},
      },
      kAlsoInPlace);
}

// 4097 * 4097 is odd and above 2^24, so rounding the product loses the 1 that should remain.
TEST(Affine, RoundsOnceWithAndWithoutTasks) {
  const Map in = vectorOf(Values(6, 4097));
  // 4096 * 4098 is 4097 * 4097 - 1 = 16785408. It is even, so float holds it exactly and the
  // product is the one place where rounding can occur.
  const Values addends(6, -4096 * 4098);
  for (const Layer& layer : {batchNorm(addends, in.values, in), scale(1, in.values, addends, in)}) {
    EXPECT_EQ(run(layer, {in}).outputs[0], Values(6, 1));
    EXPECT_EQ(run(layer, {in}, {.iTaskMode = kInTasks}).outputs[0], Values(6, 1));
    // The C variant rounds the product to 16785408 before it adds, so the expected result is 0 and
    // not 1.
    EXPECT_EQ(run(layer, {in}, {Variant::kC}).outputs[0], Values(6, 0));
  }
}

// The weights have six rows, one for each output. The number of biases also switches the bias term
// on, so 0 means none and 5 is a count that does not fit.
Layer fullyConnected(const Map& in, i32 biases, i32 columns) {
  const PST_DROVAMAT weights{6, columns, randomWeights(6 * columns, 2).data()};
  return {DROVA_LAYER_FC, PST_DROVAFCPARAM{biases > 0, weights, randomWeights(biases, 3)}, {in}};
}

TEST(FullyConnected, GivesTheObviousSums) {
  // A map of 45 values, one of a single value for each channel, a vector and a matrix: the layer
  // must treat all of them as one flat row of inputs.
  for (const Map& in : {kIn, randomMap({5, 1, 1}), randomMap({1, 1, 19}, 1, kVector),
                        randomMap({1, 3, 7}, 1, kMatrix)}) {
    for (const i32 biases : {0, 6}) {
      const i32 columns = in.values.size();
      const Layer layer = fullyConnected(in, biases, columns);
      const auto& param = std::get<PST_DROVAFCPARAM>(layer.param);
      const auto sum = [&](int, int, int o) {
        // The literal 0.0 makes the starting value a double, so the sum is gathered in double even
        // when a float bias is chosen.
        return std::inner_product(in.values.begin(), in.values.end(),
                                  param.stWeightMat.pfMatData + o * columns,
                                  biases ? param.stBiasVect[o] : 0.0);
      };
      expectResults({{std::to_string(columns), layer, {drawMap({1, 1, 6}, sum, kVector)}, 1e-5f}});
    }
  }
}

Layer lrn(i32 size, i32 region) {
  return {DROVA_LAYER_LRN, PST_DROVALRNPARAM{size, 2, 0.75, region}, {kIn}};
}

TEST(Lrn, DividesByAPowerOfTheWindowsSquares) {
  const auto expected = [](int depth, int side) {
    return drawMap(kShape, [=](int c, int y, int x) {
      const auto inWindow = [=](int k, int v, int u) {
        // An even depth reaches one further down than up: depth 4 covers channels c - 2 to c + 1,
        // depth 3 covers c - 1 to c + 1.
        return k >= c - depth / 2 && k < c - depth / 2 + depth && std::abs(v - y) <= side / 2 &&
               std::abs(u - x) <= side / 2;
      };
      // The divisor is the full window even where part of it lies outside the map. In a corner a 3
      // x 3 window sums four squares but still divides by 9.
      const double mean = sumOver(inWindow, square) / (depth * side * side);
      return kIn.at(c, y, x) * std::pow(1 + 2 * mean, -0.75);
    });
  };
  expectResults({{"across 3", lrn(3, kAcrossChannels), {expected(3, 1)}, kRounding},
                 {"across 4", lrn(4, kAcrossChannels), {expected(4, 1)}, kRounding},
                 {"within", lrn(3, kWithinChannel), {expected(1, 3)}, kRounding}},
                kAlsoInPlace);
  // Region 2 is neither of the kinds tested above. The output is then all 0, while a run in place
  // leaves the input as it was.
  EXPECT_EQ(run(lrn(3, 2), {kIn}).outputs[0], Values(kShape.count(), 0));
  EXPECT_EQ(run(lrn(3, 2), {kIn}, {}, kAlsoInPlace).outputs[0], kIn.values);
}

Layer normalize(bool spatial, bool channels, bool shared, Values scales) {
  return {DROVA_LAYER_NORMALIZE,
          PST_DROVANORMPARAM{spatial, channels, 0.25, shared, kept(scales)},
          {kIn}};
}

TEST(Normalize, DividesByTheNormOverPositionsChannelsOrBoth) {
  for (const int mode : {1, 2, 3}) {
    // Mode 1 sums the squares over the positions of one channel, 2 over the channels at one
    // position, and 3 over the whole map. Mode 0 would do neither and is among the refusals.
    const bool spatial = mode & 1, channels = mode & 2;
    for (const Values& scales : {Values{2}, Values{1, 2, 3, -1, 0.5}}) {
      const Map expected = drawMap(kShape, [&](int c, int y, int x) {
        const auto counts = [=](int k, int v, int u) {
          return (channels || k == c) && (spatial || (v == y && u == x));
        };
        // With a single shared scale the index is c % 1 = 0 for each channel; with five it is the
        // channel itself.
        return scales[c % scales.size()] * kIn.at(c, y, x) /
               std::sqrt(0.25 + sumOver(counts, square));
      });
      const Layer layer = normalize(spatial, channels, scales.size() == 1, scales);
      expectResults({{std::to_string(mode), layer, {expected}, kRounding}});
    }
  }
}

Layer eltwise(u32 operation, std::vector<Map> inputs, Values coefficients = {}) {
  return {DROVA_LAYER_ELTWISE, PST_DROVAELTPARAM{operation, kept(coefficients)}, inputs};
}

TEST(Eltwise, CombinesItsInputs) {
  const std::vector three = {kIn, randomMap(kShape, 2), randomMap(kShape, 3)};
  // Takes a plain function pointer, so the lambdas passed to it cannot capture anything.
  const auto joined = [&](float (*join)(float, float, float)) {
    return drawMap(kShape, [&](int c, int y, int x) {
      return join(three[0].at(c, y, x), three[1].at(c, y, x), three[2].at(c, y, x));
    });
  };
  const Values k = {1, 2, 3, -1, 0.5};
  // A smaller factor is centred and its edge values repeated. The 2 x 2 factor on 3 x 4 places
  // uses columns 0, 0, 1, 1 and rows 0, 1, 1, so the first row becomes 2, 2, 4, 4 and the other
  // two 6, 6, 8, 8.
  const Map twos{{1, 3, 4}, Values(12, 2)};
  expectResults({
      {"product", eltwise(0, three), {joined([](float a, float b, float c) { return a * b * c; })}},
      {"sum", eltwise(1, three), {joined([](float a, float b, float c) { return a + b + c; })}},
      {"weighted sum", eltwise(1, three, {3, -1, 0.5}), {joined([](float a, float b, float c) {
         return 3 * a - b + c / 2;
       })}},
      {"maximum", eltwise(2, three), {joined([](float a, float b, float c) {
         return std::max({a, b, c});
       })}},
      {"scale", eltwise(3, {kIn}, k), {mapped([&](int c, double v) { return v * k[c]; })}},
      {"add", eltwise(4, {kIn}, k), {mapped([&](int c, double v) { return v + k[c]; })}},
      {"centred factor",
       eltwise(0, {twos, {{1, 2, 2}, {1, 2, 3, 4}}}),
       {{twos.shape, {2, 2, 4, 4, 6, 6, 8, 8, 6, 6, 8, 8}}}},
      {"many inputs", eltwise(1, std::vector(25, twos)), {{twos.shape, Values(12, 50)}}},
  });
}

TEST(Eltwise, AMaximumDoesNotHideWhatIsNoNumber) {
  // Each place has NAN in exactly one input, on alternating sides. A comparison that simply picks
  // the larger operand would let the number through for one of the two orders.
  const Map first = vectorOf({NAN, 1, NAN, 1}), second = vectorOf({1, NAN, 2, NAN});
  EXPECT_THAT(run(eltwise(DROVA_ELT_MAX, {first, second}), {first}).outputs[0],
              testing::Each(testing::IsNan()));
}

TEST(Arithmetic, Refusals) {
  const Map wider{{5, 3, 4}}, vector = vectorOf(Values(5)), six = vectorOf(Values(6));
  const Map twoRows{{1, 2, 3}, {}, kVector};
  const Values four(4), five(5);
  // The number at the end of a case is the expected result code. Some layers tell missing
  // coefficients from a wrong count: 67 and 68 for relu, 98 and 100 for batch norm, 626 and 628
  // for scale.
  expectRefusals({
      {"relu, no slope", relu(0, {}, kIn), {kIn}, 67},
      {"relu, slopes", relu(2, four, kIn), {kIn}, 68},
      {"relu, slopes of a vector", relu(2, four, vector), {vector}, 68},
      {"relu, size", relu(0, {0}, kIn), {wider}, 68},
      {"relu, length", relu(0, {0}, vector), {six}, 68},
      {"sigmoid, size", {DROVA_LAYER_SIGMOID, {}, {kIn}}, {wider}, 52},
      {"dropout, size", dropOut(2, kIn), {wider}, 388},
      {"softmax, a vector of two rows", softmax(256, twoRows), {twoRows}, 356},
      {"batch norm, no addends", batchNorm({}, five, kIn), {kIn}, 98},
      {"batch norm, addends", batchNorm(four, five, kIn), {kIn}, 100},
      {"batch norm, size", batchNorm(five, five, kIn), {wider}, 100},
      {"scale, no factors", scale(0, {}, {}, kIn), {kIn}, 626},
      {"scale, factors", scale(0, four, {}, kIn), {kIn}, 628},
      {"scale, biases", scale(1, five, four, vector), {vector}, 628},
      {"fully connected, biases", fullyConnected(kIn, 5, 45), {six}, 132},
      {"fully connected, columns", fullyConnected(vector, 6, 4), {six}, 132},
      {"fully connected, dims", fullyConnected({kShape, {}, 0}, 6, 45), {six}, 132},
      {"lrn, even square", lrn(2, kWithinChannel), {kIn}, 36},
      {"normalize, no mode", normalize(false, false, false, five), {kIn}, 820},
      {"normalize, scales", normalize(true, true, false, four), {kIn}, 820},
      {"normalize, shared scales", normalize(true, true, true, five), {kIn}, 820},
      {"normalize, size", normalize(true, true, false, five), {wider}, 820},
      {"eltwise, operation", eltwise(5, {kIn, kIn}), {kIn}, 260},
      {"eltwise, two outputs", eltwise(1, {kIn, kIn}), {kIn, kIn}, 260},
      {"eltwise, one input", eltwise(2, {kIn}), {kIn}, 260},
      {"eltwise, size", eltwise(1, {kIn, wider}), {kIn}, 260},
      {"eltwise, weights", eltwise(1, {kIn, kIn}, four), {kIn}, 260},
      {"eltwise, larger factor", eltwise(0, {kIn, wider}), {kIn}, 292},
      {"eltwise, coefficients", eltwise(3, {kIn}, four), {kIn}, 260},
      {"eltwise, two inputs", eltwise(4, {kIn, kIn}, five), {kIn}, 260},
  });
}

TEST(Arithmetic, EachFormHasItsRuleForThePitch) {
  OwnedImage map(Map{{1, 1, 3}});
  // The pitch is now equal to the width. Dropout takes this in its default form and refuses it in
  // C, and scale does the opposite, so the two rules must not be merged.
  map.iImgPitch = 3;
  EXPECT_EQ(dvDropOut(map, 2, map, {}), kOk);
  EXPECT_EQ(dvDropOut(map, 2, map, {Variant::kC}), 388);
  EXPECT_EQ(dvScale(map, {0, kept({2})}, map, {}), 628);
  EXPECT_EQ(dvScale(map, {0, kept({2})}, map, {Variant::kC}), kOk);
}

}  // namespace
}  // namespace lowlux::drova::layer_test
