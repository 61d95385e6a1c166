/*
 * Runs activations as single layers on small tensors, first with floats and then with quantised
 * bytes, and compares the outputs with listed values. The tables go through expectLayer and
 * include layers that must be refused, for a wrong shape, type or axis. Softmax in place uses a
 * BoundNet directly, because its tensors are rewired between binding and running.
 */
#include <numeric>

#include "vynet/bound_net.h"
#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

// Two channels of one row.
Values pair(std::vector<float> values, Encoding encoding = {}) {
  // The first half of the values is channel 0 and the second half channel 1, so the count has to
  // be even: of 5 values the shape would cover 4.
  return {{1, 2, 1, static_cast<i32>(values.size() / 2)}, std::move(values), encoding};
}
Values row(std::vector<float> values, Encoding encoding = {}) {
  return {{1, 1, 1, static_cast<i32>(values.size())}, std::move(values), encoding};
}
Blob floats(std::vector<float> values, Layout layout = VYN_LAYOUT_PER_CHANNEL) {
  return Blob(values, layout);
}

TEST(Activations, OfFloats) {
  const Values input = pair({-4, 1.5, -1, 7});
  // Clamp takes the upper bounds first and the lower ones second; a lone blob serves as both, so
  // channel 0 becomes 1 throughout. EqualSelect gives 0 where the inputs differ, and NaN equals
  // nothing. ChannelMaxNorm shares column 0 as 2/6 and 4/6, but in column 1 the 2 drops out and
  // the 8 becomes 1.
  const LayerCase cases[] = {
      {"ReLU on two items", kReLU, {{{2, 1, 1, 2}, input.values}}, {{2, 1, 1, 2}, {0, 1.5, 0, 7}}},
      {"ReLU6", kReLU6, {input}, pair({0, 1.5, 0, 6})},
      {"PReLU", {kPReLU, NoParams{}, {floats({0.5, 3})}}, {input}, pair({-2, 1.5, -3, 7})},
      {"Clamp",
       {kClamp, NoParams{}, {floats({1, 5}), floats({-3, 0})}},
       {input},
       pair({-3, 1, 0, 5})},
      {"Clamp with one blob", {kClamp, NoParams{}, {floats({1, 5})}}, {input}, pair({1, 1, 5, 5})},
      {"Clamp with a matrix",
       {kClamp, NoParams{}, {floats({1, 5}, VYN_LAYOUT_MATRIX)}},
       {input},
       {},
       kErrArgument},
      {"HardSwish", kHardSwish, {input}, pair({0, 1.125, -1 / 3., 7})},
      {"Sigmoid of a map", kSigmoid, {pair({0, -100, 1, 100})}, pair({0.5, 0, 0.7310586, 1})},
      {"Sigmoid of a vector", kSigmoid, {row({0, -1})}, row({0.5, 0.2689414})},
      {"TanH", kTanH, {row({0, 1, 100, -100, -1, 100})}, row({0, 0.7615942, 1, -1, -0.7615942, 1})},
      {"EqualSelect", kEqualSelect, {input, pair({-4, 2, NAN, 7})}, pair({-4, 0, 0, 7})},
      {"EqualSelect with less", kEqualSelect, {input, pair({-4, 7})}, {}, kErrArgument},
      {"MaxMask", kMaxMask, {pair({3, -1, 0, 3, -2, 5})}, pair({1, 1, 0, 1, 0, 1})},
      {"ChannelMaxNorm",
       {kChannelMaxNorm, ChannelMaxNormParams{.threshold = 0.25}},
       {pair({2, 8, 4, 2})},
       pair({1 / 3., 1, 2 / 3., 0})},
      {"Softmax of channels",
       kSoftmax,
       {pair({5, 1, 5, 0})},
       pair({0.5, 0.7310586, 0.5, 0.2689414})},
      {"Softmax of columns", {kSoftmax, SoftmaxParams{kAxisH}}, {input}, pair({1, 1, 1, 1})},
      {"Softmax of rows",
       {kSoftmax, SoftmaxParams{kAxisW}},
       {pair({5, 5, 1, 0})},
       pair({0.5, 0.5, 0.7310586, 0.2689414})},
      {"Softmax of the batch", {kSoftmax, SoftmaxParams{kAxisN}}, {input}, {}, kErrUnsupported},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

TEST(Activations, SoftmaxRunsInPlace) {
  BoundNet net(oneLayer(kSoftmax, {{{1, 2, 1, 2}}}));
  // With one block for both tensors, softmax must have read a column before it overwrites it. The
  // column of 200 and 0 is a second trap: e to the 200 does not fit in a float, so plain
  // exponentials would not give exactly 1 and 0.
  net.layer().output().data = net.layer().input().data;
  EXPECT_EQ(net.run({{5, 200, 5, 0}}), (Floats{0.5, 1, 0.5, 0}));
}

TEST(Activations, OfBytes) {
  const Values input = pair({120, 200, 124, 128}, asBytes(128, 0.5));
  // Asks for a byte output, where a plain {} asks for floats.
  const Values failed{.dims = {}, .encoding = asBytes()};
  SigmoidParams inverse;
  // Filled from the back, entry i is 255 - i, so looking up byte 120 gives 135.
  std::iota(inverse.table.rbegin(), inverse.table.rend(), 0);
  // Under the shift of 21 these slopes are 0.5 and 2, and the positive side has 4. Byte 120 is 8
  // below the zero point and gives 10 - 4 = 6; byte 200 gives 10 + 288, held at 255.
  const Blob slopes(std::vector<i32>{1 << 20, 1 << 22});
  // Softmax finds its exponents by the distance below the maximum. For 120 and 124 that is 4 and
  // 0, so they get 8192 and 32768 parts of 40960. These shares of 256 are 51 and 205 when rounded,
  // and the zero point of 1 makes them 52 and 206.
  const LayerCase cases[] = {
      {"ReLU", kReLU, {input}, pair({10, 46, 10, 10}, asBytes(10))},
      {"PReLU",
       {kPReLU, PReluParams{1 << 23, 21}, {slopes}},
       {input},
       pair({6, 255, 2, 10}, asBytes(10))},
      {"HardSwish",
       {kHardSwish, HardSwishParams{1024, 64, 10}},
       {input},
       pair({10, 82, 9, 10}, asBytes(10))},
      {"Sigmoid", {kSigmoid, inverse}, {input}, pair({135, 55, 131, 127}, asBytes())},
      {"Softmax",
       {kSoftmax, SoftmaxParams{.exponents = {32768, 0, 0, 0, 8192}}},
       {pair({7, 120, 7, 124}, asBytes())},
       pair({129, 52, 129, 206}, asBytes(1, 1 / 256.f))},
      {"Softmax of columns",
       {kSoftmax, SoftmaxParams{.axis = kAxisH, .exponents = {32768, 0, 0, 0, 8192}}},
       {{{1, 1, 2, 2}, {7, 120, 7, 124}, asBytes()}},
       {{1, 1, 2, 2}, {129, 52, 129, 206}, asBytes(1, 1 / 256.f)}},
      {"Softmax of rows",
       {kSoftmax, SoftmaxParams{.axis = kAxisW, .exponents = {32768, 0, 0, 0, 8192}}},
       {pair({7, 7, 120, 124}, asBytes())},
       pair({129, 129, 52, 206}, asBytes(1, 1 / 256.f))},
      {"MaxMask", kMaxMask, {input}, {}, kErrUnsupported},
      {"ReLU6", kReLU6, {input}, {}, kErrUnsupported},
      {"TanH", kTanH, {input}, {}, kErrArgument},
      {"ReLU into floats", kReLU, {input}, {}, kErrArgument},
      {"ReLU from floats", kReLU, {pair({1, 2})}, failed, kErrArgument},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

}  // namespace
}  // namespace lowlux::vynet
