/*
 * Runs pooling layers on small hand-computed inputs, then calls the fixed-window functions
 * directly. A table row pairs a layer setup and its input with the expected output or the expected
 * error, and expectLayer checks the rows one after another. The inputs are ramps, so a maximum or
 * a mean gives away exactly which cells a window covered. The second test goes past the layer and
 * hands jobs with raw pointers to the float and the byte function of the same window.
 */
#include "vynet/layer_case.h"
#include "vynet/ops/pooling/routines.h"

namespace lowlux::vynet {
namespace {

constexpr PoolMethod kMax = VYN_POOLMETHOD_MAX;
constexpr PoolMethod kMean = VYN_POOLMETHOD_AVE;

// The named arguments overwrite the same fields in `params`, so a row passes there only what is
// left, such as the size rule or the pad value.
LayerSetup pooling(PoolMethod method, HeightWidth kernel, int stride, int pad = 0,
                   VynPoolingParams params = {}) {
  params.method = method;
  params.kernel = kernel;
  params.stride = {stride, stride};
  params.pads = {pad, pad, pad, pad};
  return {OpType::kPooling, params};
}

// 1, 2, 3 ... times `step`.
Values ramp(int height, int width, Encoding encoding = {}, float step = 1) {
  // With a step of -1 the largest value of a window is its first cell, and as all values are below
  // zero, a border wrongly taken for 0 would win the maximum and show up.
  Values result{{1, 1, height, width}, {}, encoding};
  for (int i = 1; i <= height * width; ++i) result.values.push_back(i * step);
  return result;
}

Values bytes(int height, int width, std::vector<float> values) {
  return {{1, 1, height, width}, std::move(values), asBytes()};
}

TEST(Pooling, Examples) {
  const VynPoolingParams inputOnly{.sizeRule = kPoolByPadType};
  // With a 2x2 window and stride 2 on a 3x3 ramp, the second window holds just 3 and 6 and gives 9
  // / 2 = 4.5: the divisor is the number of cells inside the input.
  const VynPoolingParams overhanging{.sizeRule = kPoolStoredFirst, .roundUp = 1, .excludePads = 1};
  // With pad value 10 and a 3x3 window, the second output sums 2 + 4 and seven border cells, 76,
  // but divides by the 6 cells within the pads: 12.67, so 13. The 3x4 window adds 10 only for
  // cells it also divides by: (10 + 80) / 12 = 7.5, so 8.
  const Values square = ramp(2, 2), byteSquare = ramp(2, 2, asBytes());
  // In the padded mean of the 2x2 square, the first window lies wholly within the pads and gives
  // 10 / 9. The second hangs one column over them, so it divides 2 + 4 by 6 cells, and the last
  // divides 4 by 4.
  const LayerCase cases[] = {
      {"maximum variant",
       pooling(kMax, {3, 3}, 2, 1),
       {ramp(3, 3, {}, -1)},
       {square.dims, {-1, -2, -4, -5}}},
      {"maximum of any window",
       pooling(kMax, {2, 3}, 2, 1),
       {ramp(2, 4, {}, -1)},
       {{1, 1, 2, 3}, {-1, -2, -4, -5, -6, -8}}},
      {"pads count, what lies beyond them does not",
       pooling(kMean, {3, 3}, 2, 1),
       {square},
       {square.dims, {10 / 9., 6 / 6., 7 / 6., 4 / 4.}}},
      {"only the input counts",
       pooling(kMean, {2, 2}, 1, 1, inputOnly),
       {ramp(1, 2)},
       {{1, 1, 2, 3}, {1, 1.5, 2, 1, 1.5, 2}}},
      {"always a ninth",
       pooling(kMean, {3, 3}, 1, 1, inputOnly),
       {ramp(1, 5)},
       {{1, 1, 1, 5}, {0.333333f, 0.666666f, 0.999999f, 1.333332f, 0.99999f}}},
      {"the last window is clipped",
       pooling(kMean, {2, 2}, 2, 0, overhanging),
       {ramp(3, 3)},
       {square.dims, {3, 4.5, 7.5, 9}}},
      {"a window beyond 32 bits",
       pooling(kMean, {2, 2}, std::numeric_limits<i32>::max(), 0, overhanging),
       {ramp(3, 3)},
       {},
       kErrArgument},
      {"global mean", pooling(kMean, {4, 4}, 1), {ramp(4, 4)}, {{}, {8.5}}},
      {"global maximum", pooling(kMax, {5, 6}, 1), {ramp(5, 6, {}, -1)}, {{}, {-1}}},
      {"global with pads", pooling(kMean, {4, 4}, 1, 1), {ramp(4, 4)}, {}, kErrArgument},
      {"negative border", pooling(kMax, {2, 2}, 3, 1), {ramp(5, 5)}, {}, kErrArgument},
      {"unknown method", pooling(PoolMethod{2}, {1, 1}, 1), {square}, {}, kErrArgument},

      {"byte maximum variant",
       pooling(kMax, {2, 2}, 2),
       {ramp(3, 3, asBytes())},
       bytes(2, 2, {5, 6, 8, 9})},
      {"byte maximum of any window", pooling(kMax, {1, 2}, 1), {byteSquare}, bytes(2, 1, {2, 4})},
      {"halves round up", pooling(kMean, {2, 2}, 2), {byteSquare}, bytes(1, 1, {3})},
      {"a variant adds the pad value for every border cell",
       pooling(kMean, {3, 3}, 2, 1, {.padValue = 10}),
       {byteSquare},
       bytes(2, 2, {7, 13, 13, 21})},
      {"the others only for those that count",
       pooling(kMean, {3, 4}, 2, 1, {.padValue = 10}),
       {byteSquare},
       bytes(2, 1, {8, 8})},
      {"global byte mean", pooling(kMean, {4, 4}, 1), {ramp(4, 4, asBytes())}, bytes(1, 1, {9})},
      {"byte variant over a whole plane",
       pooling(kMax, {5, 5}, 1),
       {ramp(5, 5, asBytes())},
       bytes(1, 1, {25})},
      {"global byte maximum", pooling(kMax, {5, 6}, 1), {ramp(5, 6, asBytes())}, bytes(1, 1, {30})},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

// On a ramp, the second window of the first row gives away the method, the kernel and the stride.
TEST(Pooling, VariantsHaveTheWindowOfTheirName) {
  const struct {
    const PoolingVariant<float>& real;
    const PoolingVariant<u8>& whole;
    // Rows of the ramp are ten apart, so the second 2x2 window with stride 2 holds 3, 4, 13 and
    // 14: maximum 14, mean 8.5. For 5x4 with stride 4 it spans five rows and columns five to
    // eight, whose mean is 26.5.
    float expected;
  } kVariants[] = {
      {mf_Vyn_MaxPooling2x2S2_Neon_FL, mf_Vyn_MaxPooling2x2S2_Neon_Qua, 14},
      {mf_Vyn_MaxPooling3x3S1_Neon_FL, mf_Vyn_MaxPooling3x3S1_Neon_Qua, 24},
      {mf_Vyn_MaxPooling3x3S2_Neon_FL, mf_Vyn_MaxPooling3x3S2_Neon_Qua, 25},
      {mf_Vyn_MaxPooling5x5S1_Neon_FL, mf_Vyn_MaxPooling5x5S1_Neon_Qua, 46},
      {mf_Vyn_AvePooling2x2S2_Neon_FL, mf_Vyn_AvePooling2x2S2_Neon_Qua, 8.5},
      {mf_Vyn_AvePooling3x3S1_Neon_FL, mf_Vyn_AvePooling3x3S1_Neon_Qua, 12.99987f},
      {mf_Vyn_AvePooling3x3S2_Neon_FL, mf_Vyn_AvePooling3x3S2_Neon_Qua, 14},
      {mf_Vyn_AvePooling5x4S4_Neon_FL, mf_Vyn_AvePooling5x4S4_Neon_Qua, 26.5},
  };
  const std::vector<float> floatRamp = ramp(6, 10).values;
  // The ramp ends at 60, so each value survives the conversion to a byte.
  const std::vector<u8> byteRamp(floatRamp.begin(), floatRamp.end());
  for (const auto& [real, whole, expected] : kVariants) {
    float floatRow[2];
    u8 byteRow[2];
    const VynPoolingJob floatJob{{floatRamp.data(), {1, 6, 10}}, {floatRow, {1, 1, 2}}};
    const VynPoolingJobQua byteJob{{byteRamp.data(), {1, 6, 10}}, {byteRow, {1, 1, 2}}};
    ASSERT_EQ(real(&floatJob), kOk);
    ASSERT_EQ(whole(&byteJob), kOk);
    EXPECT_FLOAT_EQ(floatRow[1], expected);
    // Byte means round to the nearest whole number with halves going up, which equals the ceiling
    // for these values: 8.5 gives 9 and 12.99987 gives 13.
    EXPECT_EQ(byteRow[1], std::ceil(expected));
  }
}

}  // namespace
}  // namespace lowlux::vynet
