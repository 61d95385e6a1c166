/*
 * Checks the layers that combine, scale, normalise or reduce tensors, in floats and in bytes.
 * Tables of cases go through expectLayer, with small inputs whose results can be followed by hand,
 * and refusals stand beside the cases that work. Where a table cannot reach, tests call a kernel
 * directly or change a bound net before running it: for coefficients, byte scaling and a stored
 * shape that does not fit.
 */
#include "vynet/bound_net.h"
#include "vynet/layer_case.h"
#include "vynet/ops/arithmetic/eltwise_variants.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

// Stands for 1.0 in the integer multipliers, which have 22 fraction bits.
constexpr i32 kOne = 1 << 22;
// The multiplier of one half counts for bytes; float products ignore it, so 1 * 10 stays 10.
constexpr EltwiseParams kProduct = {VYN_ELTWISEMETHOD_PROD, {kOne / 2}};
constexpr Dimensions kPairs = {1, 2, 1, 2};

TEST(Eltwise, CombinesItsInputs) {
  const Values a = {kPairs, {1, -2, 3, 4}}, b = {kPairs, {5, 1, -6, 2}}, single = {{1, 2}, {2, -1}};
  const Values p = {kPairs, {130, 128, 0, 255}, asBytes(128)},
               q = {kPairs, {132, 129, 0, 255}, asBytes(128)};
  // Less the zero point of 10 these are the factors 3 and -1. Byte 130, which is 2, becomes 100 +
  // 2 * 3 / 2 = 103.
  const Values singleByte = {{1, 2}, {13, 9}, asBytes(10)};
  // The same blob plays three roles below: slopes of the fused PReLU, addends of a sum with one
  // input, and factors of a product with one input.
  const Blob constants(Floats{10, 0.5f});
  // A product accepts one value per channel, or fewer channels that each cover neighbours: 1, 2 is
  // spread as 1, 1, 2, 2. A sum refuses a smaller input. Byte sums take off the zero points, weigh
  // each input and round halves up: the last byte of the first one is 127 / 2 + 127 = 190.5, so
  // 191.
  const LayerCase cases[] = {
      {"sum",
       {kEltwise, EltwiseParams{.activation = kFusedRelu}},
       {a, b, a},
       {kPairs, {7, 0, 0, 10}}},
      {"maximum", {kEltwise, EltwiseParams{VYN_ELTWISEMETHOD_MAX}}, {a, b}, {kPairs, {5, 1, 3, 4}}},
      {"product",
       {kEltwise,
        EltwiseParams{.method = VYN_ELTWISEMETHOD_MUL, .activation = kFusedPRelu},
        {constants}},
       {a, b},
       {kPairs, {5, -20, -9, 8}}},
      {"addends", {kEltwise, NoParams{}, {constants}}, {a}, {kPairs, {11, 8, 3.5f, 4.5f}}},
      {"factors", {kEltwise, kProduct, {constants}}, {a}, {kPairs, {10, -20, 1.5f, 2}}},
      {"1 x 1", {kEltwise, kProduct}, {single, a}, {kPairs, {2, -4, -3, -4}}},
      {"repeated channels",
       {kEltwise, kProduct},
       {{{2, 2}, {1, 2, 3, 4}}, {{2, 4}, counting(8)}},
       {{2, 4}, {0, 1, 4, 6, 12, 15, 24, 28}}},
      {"byte sum",
       {kEltwise, EltwiseParams{.multipliers = {kOne / 2, kOne}}},
       {p, q},
       {kPairs, {5, 1, 0, 191}, asBytes()}},
      {"longer byte sum",
       {kEltwise, EltwiseParams{.multipliers = {kOne, kOne, kOne / 4}}},
       {p, q, p},
       {kPairs, {17, 11, 0, 255}, asBytes(10)}},
      {"byte product", {kEltwise, kProduct}, {p, q}, {kPairs, {7, 3, 255, 255}, asBytes(3)}},
      {"1 x 1 bytes",
       {kEltwise, kProduct},
       {p, singleByte},
       {kPairs, {103, 100, 164, 37}, asBytes(100)}},

      {"smaller input", {kEltwise}, {a, single}, {}, kErrArgument},
      {"smaller batch", {kEltwise}, {{{2}}, {{1}}}, {}, kErrArgument},
      {"mixed types", {kEltwise}, {a, p}, {}, kErrArgument},
      {"no factors", {kEltwise, kProduct}, {a}, {}, kErrArgument},
      {"no slopes", {kEltwise, EltwiseParams{.activation = kFusedPRelu}}, {a, b}, {}, kErrArgument},
      {"no such method", {kEltwise, EltwiseParams{EltwiseMethod{4}}}, {a, b}, {}, kErrUnsupported},
      {"byte maximum",
       {kEltwise, EltwiseParams{VYN_ELTWISEMETHOD_MAX}},
       {p, q},
       p,
       kErrUnsupported},
      {"one byte input", {kEltwise}, {p}, p, kErrArgument},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

TEST(Eltwise, ASumTakesACoefficientForEachInput) {
  const float a = 2, b = 3, coefficients[] = {10, -1};
  float sum = 0;
  // The job points at the locals, so the kernel writes straight into sum: 10 * 2 - 1 * 3 = 17.
  EltwiseJob job = {{{&a, {1, 1, 1}}, {&b, {1, 1, 1}}}, {&sum, {1, 1, 1}}, coefficients};
  EXPECT_EQ(mf_Vyn_EltwiseSum_Neon_FL(job), kOk);
  EXPECT_EQ(sum, 17);
  // One coefficient for two inputs must be refused, not filled up with a default.
  job.coefficients = job.coefficients.first(1);
  EXPECT_EQ(mf_Vyn_EltwiseSum_Neon_FL(job), kErrArgument);
}

TEST(Eltwise, EachLevelOfAFailurePrintsItsLine) {
  // A product of one input needs a blob of factors. Its absence shows in the forward pass, not
  // when the net is built and bound.
  BoundNet net(oneLayer(kEltwise, {{}}, kProduct));
  testing::internal::CaptureStdout();
  net.forward({{}});
  // The pattern has to match everything printed during the run: one line from the kernel, then one
  // from the level that called it.
  EXPECT_THAT(testing::internal::GetCapturedStdout(),
              testing::MatchesRegex(
                  "mf_Vyn_EltwiseCommon_Neon_FL@[0-9]+: .ERROR. The input size of eltwise sum.\n"
                  "[0-9a-f]{32}@[0-9]+: Error: mf_Vyn_EltwiseCommon_Neon_FL. 2\n"));
}

TEST(Arithmetic, ScalesNormalisesAndReduces) {
  const Values x = {kPairs, {1, -2, 3, 4}}, a = {{1, 2}, {2, 3}},
               ramp = {{1, 1, 1, 5}, {1, 2, 3, 4, 5}};
  // Zero point 1 makes the byte factors 3 and 1, so 50 becomes 150 and, with the output's zero
  // point, 160.
  const Values bytes = {kPairs, {50, 0, 1, 255}, asBytes()}, byteA = {{1, 2}, {4, 2}, asBytes(1)};
  const Values planes = {{1, 3, 1, 2}, {1, -2, 3, -4, 8, -6}};
  const Blob scales(Floats{2, 3}), biases(Floats{1, -1});
  // The flags follow the order n, c, h, w: this one sums up the channels, the next one height and
  // width together.
  const auto overChannels = [](ReductionType type) {
    return ReductionParams{type, {0, 1, 0, 0, 0}};
  };
  const auto overPlanes = [](ReductionType type) { return ReductionParams{type, {0, 0, 1, 1, 0}}; };
  // A lone scale blob serves as biases too: 1 * 2 + 2 = 4. In the instance norm, ramp has mean 3
  // and variance 2; the parameter 2 is added to the variance, so the divisor is 2. Its scales and
  // biases count when the second parameter is 4, not when it is 3. The byte instance fits a mean
  // rounded down to 1: the deviations are 0 and 2 in real units, and 2 / sqrt(2 + 14) = 0.5 is 5
  // steps of 0.1 above 100.
  const LayerCase cases[] = {
      {"a x", {kAxpy}, {a, x}, {kPairs, {2, -4, 9, 12}}},
      {"a x + y",
       {kAxpy, AxpyParams{.activation = kFusedRelu6}},
       {a, x, x},
       {kPairs, {3, 0, 6, 6}}},
      {"bytes a x",
       {kAxpy, AxpyParams{kOne, kOne}},
       {byteA, bytes},
       {kPairs, {160, 10, 11, 255}, asBytes(10)}},
      {"bytes a x + y",
       {kAxpy, AxpyParams{kOne, -kOne / 2}},
       {byteA, bytes, bytes},
       {kPairs, {135, 10, 11, 138}, asBytes(10)}},
      {"a not 1 x 1", {kAxpy}, {x, x}, {}, kErrUnsupported},
      {"y too small", {kAxpy}, {a, x, a}, {}, kErrArgument},

      {"scale",
       {kScale, ScaleParams{.activation = kFusedRelu}, {scales, biases}},
       {x},
       {kPairs, {3, 0, 8, 11}}},
      {"scale with one blob", {kScale, NoParams{}, {scales}}, {x}, {kPairs, {4, -2, 12, 15}}},
      {"scales of another layout",
       {kScale, NoParams{}, {Blob(Floats{2, 3}, VYN_LAYOUT_MATRIX)}},
       {x},
       {},
       kErrArgument},
      {"means", {kMeanNormal, MeanNormalParams{{1, 0}, {2, 1}}}, {x}, {kPairs, {0, -6, 3, 4}}},
      {"means of bytes",
       {kMeanNormal, MeanNormalParams{{127.5f}, {1.0f / 128}}},
       {{{1, 1, 2, 1}, {0, 255}, asBytes()}},
       {{1, 1, 2, 1}, {-0.99609375f, 0.99609375f}}},
      {"five means", {kMeanNormal}, {{{1, 5}}}, {}, kErrArgument},

      {"instance",
       {kInstanceNorm, InstanceNormParams{2, 3}, {scales, biases}},
       {ramp},
       {ramp.dims, {-1, -0.5f, 0, 0.5f, 1}}},
      {"affine instance",
       {kInstanceNorm, InstanceNormParams{2, 4, kFusedRelu}, {scales, biases}},
       {ramp},
       {ramp.dims, {0, 0, 1, 2, 3}}},
      {"affine without blobs", {kInstanceNorm, InstanceNormParams{2, 4}}, {ramp}, {}, kErrArgument},
      {"byte instance",
       {kInstanceNorm, InstanceNormParams{14}},
       {{{1, 1, 2, 1}, {1, 2}, asBytes(0, 2)}},
       {{1, 1, 2, 1}, {100, 105}, asBytes(100, 0.1f)}},
      {"unit length", {kNormalizeNN}, {{kPairs, {3, 0, 4, 0}}}, {kPairs, {0.6f, 0, 0.8f, 0}}},
      {"another norm", {kNormalizeNN, NormalizeParams{1}}, {x}, {}, kErrUnsupported},

      {"mean of channels",
       {kReduction, overChannels(kReduceMean)},
       {planes},
       {{1, 1, 1, 2}, {4, -4}}},
      {"sum of channels",
       {kReduction, overChannels(kReduceSum)},
       {planes},
       {{1, 1, 1, 2}, {12, -12}}},
      {"largest channel",
       {kReduction, overChannels(kReduceMax)},
       {planes},
       {{1, 1, 1, 2}, {8, -2}}},
      {"mean of planes",
       {kReduction, overPlanes(kReduceMean)},
       {{{2, 1, 3, 3}, counting(18)}},
       {{2}, {4, 13}}},
      {"sum of planes", {kReduction, overPlanes(kReduceSum)}, {planes}, {{1, 3}, {-1, -1, 2}}},
      {"largest of planes", {kReduction, overPlanes(kReduceMax)}, {planes}, {}, kErrArgument},
      {"reduced bytes", {kReduction, overPlanes(kReduceSum)}, {bytes}, {}, kErrUnsupported},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

// The factory makes no such kernel, but an image may bring one along.
TEST(Arithmetic, ScalesBytes) {
  // Less the zero point of 10 the scales are 3 and -1. The biases are added after the shift: 1
  // gives 3 / 2, rounded to 2, plus 5, so 7, and 3 gives -1.5, rounded to -1, plus 100, so 99.
  const std::vector blobs = {Blob(Bytes{13, 9}, VYN_LAYOUT_PER_CHANNEL, 10),
                             Blob(std::vector<i32>{5, 100})};
  BoundNet net(oneLayer(kScale, {{kPairs, kBytes}}, ScaleParams{.multiplier = 1, .shift = 1}, blobs,
                        Encoding{}));
  // The layer was built with a float output, so its stored type is changed before the run.
  net.layer().output().dataType = VYN_DATATYPE_U8;
  // The output port has to agree, because forward() chooses between a byte and a float buffer by
  // the type it finds there.
  mf_Vyn_SetOutputDataType(net.net(), 0, VYN_DATATYPE_U8);
  EXPECT_EQ(net.run({{1, 200, 3, 255}}), (Floats{7, 255, 99, 0}));
}

TEST(Reduction, RefusesAStoredOutputOfAnotherShape) {
  // The right shapes are 1 x 1 x 2 x 2 for the sum over channels and 1 x 2 x 1 x 1 for the sum
  // over planes, so 1 x 1 x 1 x 1 fits neither.
  for (const ReductionParams& params :
       {ReductionParams{kReduceSum, {0, 1, 0, 0, 0}}, {kReduceSum, {0, 0, 1, 1, 0}}}) {
    BoundNet net(oneLayer(OpType::kReduction, {{{1, 2, 2, 2}}}, params));
    // A normal run comes first, so that the stored shape is what is wrong in the direct call
    // below.
    net.run({counting(8)});
    net.layer().output().dims = {1, 1, 1, 1};
    EXPECT_EQ(mf_Vyn_Reduction_OpEnv_Forward(net.layer()), kErrArgument);
  }
}

}  // namespace
}  // namespace lowlux::vynet
