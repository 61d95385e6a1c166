/*
 * Calls the routines below the filter layers directly: making and cutting borders, packing
 * weights, the kernels for any window, and ReLU. Inputs and outputs are mostly GappedTensors,
 * whose rows or planes need not be adjacent, so a routine that ignores the pitch gives wrong
 * values. Values that must stay untouched are checked as well, both in gaps and after refused
 * calls. Border tests go round trip: what was bordered is cut with the same pads and must equal
 * the start.
 */
#include <gmock/gmock.h>

#include "support/tensors.h"
#include "vynet/ops/filters/any_window.h"
#include "vynet/ops/filters/weight_layouts.h"
#include "vynet/ops/fused_activation.h"

namespace lowlux::vynet {
namespace {

using test::GappedTensor;
using test::valuesOf;
using testing::Each;
using testing::ElementsAre;

// One row on top and one column on the right, so a mix-up of sides changes the result.
constexpr nn::Pads kPads{1, 0, 0, 1};

TEST(Borders, FloatsAreBorderedAndCutBack) {
  const GappedTensor<float> inner({2, 1, 2}, {1, 2, 3, 4});
  // The C routine lays out its own planes: 2 * 3 = 6 values rounded up to 8, so two planes need
  // 16. The -1 left in the last two places of each shows that the gap is not written.
  std::vector<float> values(16, -1);
  EXPECT_EQ(mf_Vyn_MakeBorder3D_C_FL(inner, values.data(), kPads, kBorderReplicate, 9), kOk);
  EXPECT_THAT(values, ElementsAre(1, 2, 2, 1, 2, 2, -1, -1, 3, 4, 4, 3, 4, 4, -1, -1));

  const GappedTensor<float> bordered({2, 2, 3});
  // Unlike the C form, this one is told the distance between planes, and here that comes from the
  // tensor.
  const VynMakeBorderArgs make{
      inner, kBorderConstant, kPads, 9, static_cast<int>(bordered.planePitch), bordered.data};
  EXPECT_EQ(mf_Vyn_MakeBorder3D_Neon_FL(&make), kOk);
  EXPECT_THAT(valuesOf(bordered), ElementsAre(9, 9, 9, 1, 2, 9, 9, 9, 9, 3, 4, 9));

  const GappedTensor<float> first(inner.shape()), second(inner.shape());
  const VynCutBorderArgs cut{bordered, first, kPads};
  EXPECT_EQ(mf_Vyn_CutBorder3D_Neon_FL(&cut), kOk);
  EXPECT_EQ(mf_Vyn_CutBorder3D_C_FL(bordered, second, kPads), kOk);
  EXPECT_EQ(valuesOf(first), valuesOf(inner));
  EXPECT_EQ(valuesOf(second), valuesOf(inner));
}

TEST(Borders, BytesAreBorderedAndCutBack) {
  const GappedTensor<u8> inner({1, 1, 2}, {1, 2}, 6);
  const GappedTensor<u8> bordered({1, 2, 3}, {}, 5);
  // Only the top and left pads are passed. The column on the right follows from the output being 3
  // wide and the input 2.
  const VynMakeBorderArgsU8 make{inner, bordered, 1, 0, 9};
  EXPECT_EQ(mf_Vyn_MakeBorder3D_neon_qua(&make), kOk);
  EXPECT_THAT(valuesOf(bordered), ElementsAre(9, 9, 9, 1, 2, 9));

  const GappedTensor<u8> first(inner.shape()), second(inner.shape());
  const VynCutBorderArgsU8 cut{bordered, first, kPads};
  EXPECT_EQ(mf_Vyn_CutBorder3D_Neon_Quant(&cut), kOk);
  EXPECT_EQ(mf_Vyn_CutBorder3D_C_Qua(bordered, second, kPads), kOk);
  EXPECT_EQ(valuesOf(first), valuesOf(inner));
  EXPECT_EQ(valuesOf(second), valuesOf(inner));
}

TEST(Borders, RefusalsAndEmptyBordersWriteNothing) {
  const GappedTensor<float> in({1, 2, 2}, {1, 2, 3, 4}), out({1, 3, 3});
  const GappedTensor<u8> bytes({1, 1, 1}, {1}), moreBytes({2, 2, 2});
  // The arguments are sound except for what a call changes, so each refusal has a single cause.
  // Empty pads return kOk without copying anything.
  const auto make = [&](u32 type, nn::Pads pads, float* to) {
    const VynMakeBorderArgs args{in, BorderType{type}, pads, 0, 9, to};
    return mf_Vyn_MakeBorder3D_Neon_FL(&args);
  };
  EXPECT_EQ(make(0, {}, out.data), kOk);
  EXPECT_EQ(make(0, kPads, nullptr), kErrBuffer);
  EXPECT_EQ(make(2, kPads, out.data), kErrArgument);
  EXPECT_EQ(make(0, {1, 0, 0, -1}, out.data), kErrArgument);
  EXPECT_EQ(mf_Vyn_MakeBorder3D_C_FL(in, out.data, kPads, BorderType{2}, 0), kErrArgument);
  EXPECT_EQ(mf_Vyn_CutBorder3D_C_FL(in, out, kPads), kErrArgument);
  EXPECT_EQ(mf_Vyn_CutBorder3D_C_FL(in, out, {-1, -1, 0, 0}), kErrArgument);
  const VynMakeBorderArgsU8 otherChannels{bytes, moreBytes};
  // This routine reports the mismatch of one channel against two as a bare -1, not as one of the
  // named errors.
  EXPECT_EQ(mf_Vyn_MakeBorder3D_neon_qua(&otherChannels), -1);
  // A GappedTensor made without values holds 77 throughout, so any write would show here.
  EXPECT_THAT(valuesOf(out), Each(77));
  EXPECT_THAT(valuesOf(moreBytes), Each(77));
}

TEST(WeightLayouts, PanelsAreWideThenNarrowThenFilledUp) {
  // Row r holds r and 100 + r, so a packed value tells its row and column. The type of the first
  // argument picks the element type.
  const auto matrix = [](auto zero, int rows) {
    std::vector<decltype(zero)> values;
    for (int row = 1; row <= rows; ++row) {
      values.push_back(row);
      values.push_back(100 + row);
    }
    return values;
  };
  std::vector<u8> bytes(32, 77);
  // Thirteen rows become panels of 8, 4 and a last one of 4 filled up with zeros, 16 * 2 = 32
  // bytes. Within a panel the first column comes before the second. The temporary matrix lives
  // until the call returns.
  mf_Vyn_Gemm_PackRows_U8(matrix(u8{}, 13).data(), bytes.data(), 13, 2);
  EXPECT_THAT(bytes, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 101, 102, 103, 104, 105, 106, 107, 108, 9,
                                 10, 11, 12, 109, 110, 111, 112, 13, 0, 0, 0, 113, 0, 0, 0));
  std::vector<float> floats(40);
  mf_Vyn_Gemm_PackRows_FL(matrix(0.f, 19).data(), floats.data(), 19, 2);
  // Nineteen rows are filled up to 20, which makes 40 floats. The check starts two values before
  // the last panel to cover the seam as well.
  EXPECT_THAT(std::vector(floats.begin() + 30, floats.end()),
              ElementsAre(115, 116, 17, 18, 19, 0, 117, 118, 119, 0));
}

TEST(WeightLayouts, KernelsAreTransposedToOutputFirst) {
  // The tens digit is the outer index and the units digit the inner one, so the exchange can be
  // read off the result.
  const float floats[] = {0, 1, 10, 11, 20, 21};
  const u8 bytes[] = {0, 1, 10, 11, 20, 21};
  float transposedFloats[6];
  u8 transposedBytes[6];
  mf_Vyn_DeConv_TransKernel_C_FL(floats, transposedFloats, 1, 2, 3, 1, 1);
  mf_Vyn_DeConv_TransKernel_C_Qua(bytes, transposedBytes, 1, 2, 3, 1, 1);
  EXPECT_THAT(transposedFloats, ElementsAre(0, 10, 20, 1, 11, 21));
  EXPECT_THAT(transposedBytes, ElementsAre(0, 10, 20, 1, 11, 21));
}

TEST(AnyWindow, ConvolutionTakesItsBorderAndChecksTheOutputSize) {
  const GappedTensor<float> in({1, 1, 2}, {1, 2}), out({1, 1, 2}), narrow({1, 1, 1});
  const float weights[] = {1, 10};
  // The kernel is 2 wide and 1 high. The second output is 2 + 10 * 5 = 52 with the constant border
  // and 2 + 10 * 2 = 22 when the edge is replicated.
  const nn::Window window{.kernel = {2, 1}, .pads = {.right = 1}};
  EXPECT_EQ(mf_Vyn_Conv_C_FL(in, out, {weights}, window, kBorderConstant, 5), kOk);
  EXPECT_THAT(valuesOf(out), ElementsAre(21, 52));
  EXPECT_EQ(mf_Vyn_Conv_C_FL(in, out, {weights}, window, kBorderReplicate, 5), kOk);
  EXPECT_THAT(valuesOf(out), ElementsAre(21, 22));
  EXPECT_EQ(mf_Vyn_Conv_C_FL(in, out, {weights}, window, BorderType{2}, 0), kErrArgument);
  EXPECT_EQ(mf_Vyn_Conv_C_FL(in, narrow, {weights}, window, kBorderConstant, 0), kErrArgument);
}

TEST(AnyWindow, FullConvolutionGivesOneValueForEachChannel) {
  const GappedTensor<float> in({2, 1, 2}, {1, 2, 3, 4});
  const float weights[] = {1, 10, 100, 1000};
  const float bias[] = {0.5, -1};
  float out[2];
  // Each channel has its own two weights: 1 + 20 + 0.5 = 21.5 and 300 + 4000 - 1 = 4299. The
  // kernel must match the input's size, so {1, 2} is refused.
  EXPECT_EQ(mf_Vyn_FullConv_C_FL(in, out, {2, 1}, {weights, bias}), kOk);
  EXPECT_THAT(out, ElementsAre(21.5, 4299));
  EXPECT_EQ(mf_Vyn_FullConv_C_FL(in, out, {1, 2}, {weights, bias}), kErrArgument);
}

TEST(Relu, WorksOnWholePlanesAndRefusesWhatDoesNotFit) {
  // The planes start two values apart, so -4 and 7 lie in gaps. The routine works through them
  // too: -4 becomes -2 with the slope of its plane.
  std::vector<float> values = {-2, -4, -2, 7};
  const nn::Tensor<float> map(values.data(), {2, 1, 1}, 2);
  const float slopes[] = {0.5, 2, 3};
  EXPECT_EQ(mf_Vyn_Relu_Neon_FL(map, map, kReluLeaky, slopes), kErrArgument);
  EXPECT_EQ(mf_Vyn_Relu_Neon_FL(map, map, kReluPlain, {}), kErrArgument);
  EXPECT_EQ(mf_Vyn_Relu_Neon_FL(map, map.slice({0, 1}), kReluPlain, kNoSlope), kErrArgument);
  // An unknown type is accepted and changes nothing. If it or a refused call wrote to the map, the
  // final values would differ.
  EXPECT_EQ(mf_Vyn_Relu_Neon_FL(map, map, ReluType{4}, kNoSlope), kOk);
  EXPECT_EQ(mf_Vyn_Relu_Neon_FL(map, map, kReluLeaky, {slopes, 2}), kOk);
  EXPECT_THAT(values, ElementsAre(-1, -2, -4, 7));
}

}  // namespace
}  // namespace lowlux::vynet
