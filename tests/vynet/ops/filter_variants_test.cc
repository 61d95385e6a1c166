/*
 * Runs each listed kernel variant against the plain reference loops, with the window taken from
 * the variant's own name. NAMED stores a function with its spelling, Named parses that spelling,
 * and the two expect templates build input, output and call from it. A name that does not match
 * its kernel therefore fails like a wrong kernel. The weights are made once per test and shared by
 * all variants, which read as many of them as their window needs.
 */
#include <cstdio>
#include <string_view>

#include "support/tensors.h"
#include "vynet/ops/filters/variants.h"

namespace lowlux::vynet {
namespace {

using test::GappedTensor;
using test::randomValues;
using test::valuesOf;

// Large enough for the widest window in the lists: a 3x3 kernel at dilation 8 spans 2 * 8 + 1 = 17
// rows.
constexpr nn::Shape kInput{3, 17, 19};
// The pads are uneven, so a variant that swaps two sides or assumes equal ones gives a different
// result.
constexpr nn::Pads kPads{1, 0, 2, 1};
// Three outputs times three inputs times the largest kernel, 9x9. The deconvolutions need at most
// 3 * 2 * 8 * 8 = 384 of these 729.
constexpr int kEnoughWeights = 3 * 3 * 9 * 9;

template <typename Variant>
struct Named {
  // Must view a string literal, as NAMED provides: window() hands its data to sscanf, which reads
  // up to the terminating zero.
  std::string_view name;
  const Variant& variant;

  // Such a variant filters each input channel on its own, which the reference expresses as three
  // groups.
  bool depthwise() const { return name.find("_Dw_") != name.npos; }

  // What the name promises.
  nn::Window window() const {
    // The dilation starts at 1 because most names carry none, and sscanf leaves a variable alone
    // when its part does not match.
    int height = 0, width = 0, stride = 0, dilation = 1;
    // Skips everything up to the first digit, then reads height before width: Conv7x6s1_Dw gives
    // 7, 6 and 1, and stops at "_Dw". With Conv3x3s1_Dil2 the fourth number is 2. A digit earlier
    // in a name would break this.
    std::sscanf(name.data(), "%*[^0-9]%dx%ds%d_Dil%d", &height, &width, &stride, &dilation);
    // nn::Window wants the width first, so the two are exchanged here.
    return {{width, height}, {stride, stride}, {dilation, dilation}, kPads};
  }
};
// The macro must get the bare function name, since its text is what gets parsed.
#define NAMED(variant) \
  { #variant, variant }

// clang-format off
const Named<FloatConv> kFloatConvs[] = {
    NAMED(mf_Vyn_Conv2x2s1_Dw_Neon_FL), NAMED(mf_Vyn_Conv3x3s1_Dw_Neon_FL),
    NAMED(mf_Vyn_Conv3x3s2_Dw_Neon_FL), NAMED(mf_Vyn_Conv5x5s1_Dw_Neon_FL),
    NAMED(mf_Vyn_Conv5x5s2_Dw_Neon_FL), NAMED(mf_Vyn_Conv7x7s1_Dw_Neon_FL),
    NAMED(mf_Vyn_Conv7x7s2_Dw_Neon_FL), NAMED(mf_Vyn_Conv7x6s1_Dw_Neon_FL),
    NAMED(mf_Vyn_Conv1x1s1_Neon_FL), NAMED(mf_Vyn_Conv1x1s2_Neon_FL),
    NAMED(mf_Vyn_Conv1x3s1_Neon_FL), NAMED(mf_Vyn_Conv1x5s1_Neon_FL),
    NAMED(mf_Vyn_Conv1x7s1_Neon_FL), NAMED(mf_Vyn_Conv3x1s1_Neon_FL),
    NAMED(mf_Vyn_Conv5x1s1_Neon_FL), NAMED(mf_Vyn_Conv7x1s1_Neon_FL),
    NAMED(mf_Vyn_Conv2x2s1_Neon_FL), NAMED(mf_Vyn_Conv3x3s1_Neon_FL),
    NAMED(mf_Vyn_Conv3x3s2_Neon_FL), NAMED(mf_Vyn_Conv3x3s1_Dil2_Neon_FL),
    NAMED(mf_Vyn_Conv3x3s1_Dil4_Neon_FL), NAMED(mf_Vyn_Conv3x3s1_Dil8_Neon_FL),
    NAMED(mf_Vyn_Conv4x4s4_Neon_FL), NAMED(mf_Vyn_Conv5x5s1_Neon_FL),
    NAMED(mf_Vyn_Conv5x5s2_Neon_FL), NAMED(mf_Vyn_Conv5x5s3_Neon_FL),
    NAMED(mf_Vyn_Conv7x7s1_Neon_FL), NAMED(mf_Vyn_Conv7x7s2_Neon_FL),
    NAMED(mf_Vyn_Conv7x7s3_Neon_FL), NAMED(mf_Vyn_Conv9x9s1_Neon_FL),
};
const Named<ByteConv> kByteConvs[] = {
    NAMED(mf_Vyn_Conv3x3s1_Dw_Neon_Quant), NAMED(mf_Vyn_Conv3x3s2_Dw_Neon_Quant),
    NAMED(mf_Vyn_Conv7x7s1_Dw_Neon_Quant), NAMED(mf_Vyn_Conv1x1s1_Gemm_Neon_Quant),
    NAMED(mf_Vyn_Conv1x1s2_Neon_Quant), NAMED(mf_Vyn_Conv1x3s1_Neon_Quant),
    NAMED(mf_Vyn_Conv1x5s1_Neon_Quant), NAMED(mf_Vyn_Conv1x7s1_Neon_Quant),
    NAMED(mf_Vyn_Conv3x1s1_Neon_Quant), NAMED(mf_Vyn_Conv5x1s1_Neon_Quant),
    NAMED(mf_Vyn_Conv7x1s1_Neon_Quant), NAMED(mf_Vyn_Conv2x2s1_Neon_Quant),
    NAMED(mf_Vyn_Conv3x3s1_Neon_Quant), NAMED(mf_Vyn_Conv3x3s2_Neon_Quant),
    NAMED(mf_Vyn_Conv3x3s1_Dil2_Neon_Quant), NAMED(mf_Vyn_Conv3x3s1_Dil4_Neon_Quant),
    NAMED(mf_Vyn_Conv3x3s1_Dil8_Neon_Quant), NAMED(mf_Vyn_Conv4x4s4_Neon_Quant),
    NAMED(mf_Vyn_Conv5x5s1_Neon_Quant), NAMED(mf_Vyn_Conv5x5s2_Neon_Quant),
    NAMED(mf_Vyn_Conv7x7s1_Neon_Quant), NAMED(mf_Vyn_Conv7x7s2_Neon_Quant),
};
const Named<FloatDeconv> kFloatDeconvs[] = {
    NAMED(mf_Vyn_DeConv2x2s2_Neon_FL), NAMED(mf_Vyn_DeConv3x3s1_Neon_FL_64),
    NAMED(mf_Vyn_DeConv3x3s2_Neon_FL), NAMED(mf_Vyn_DeConv4x4s1_Neon_FL),
    NAMED(mf_Vyn_DeConv4x4s2_Neon_FL), NAMED(mf_Vyn_DeConv4x4s4_Neon_FL),
    NAMED(mf_Vyn_DeConv8x8s8_Neon_FL),
};
const Named<ByteDeconv> kByteDeconvs[] = {
    NAMED(mf_Vyn_DeConv2x2s2_Neon_Quant), NAMED(mf_Vyn_DeConv3x3s1_Neon_Quant),
    NAMED(mf_Vyn_DeConv3x3s2_Neon_Quant), NAMED(mf_Vyn_DeConv4x4s1_Neon_Quant),
    NAMED(mf_Vyn_DeConv4x4s2_Neon_Quant), NAMED(mf_Vyn_DeConv4x4s4_Neon_Quant),
};
// clang-format on

template <typename Filters, typename T = typename Filters::Value>
void expectConvolution(const Named<ConvVariant<Filters>>& named, const Filters& filters) {
  SCOPED_TRACE(named.name);
  const nn::Window window = named.window();
  const GappedTensor<T> input(kInput, randomValues<T>(kInput.count(), 1));
  // The variant is not told its output size by the name; it has to fill the tensor sized here from
  // the window.
  const Size size = window.positionsOn(input.size());
  const GappedTensor<T> output({3, size.height, size.width});
  // The border value 9 is passed separately from the filters. For bytes it differs from the input
  // zero of 120, so a variant that fills with the zero point is caught.
  const FilterCall<Filters> call{input, output, filters, kPads, 9};
  named.variant(&call);
  // Results must match exactly, without a tolerance, for floats too.
  EXPECT_EQ(valuesOf(output),
            test::plainConvolution(input, filters, window, named.depthwise() ? 3 : 1,
                                   {Border::kConstant, 9}, output.shape()));
}

template <typename Filters, typename T = typename Filters::Value>
void expectDeconvolution(const Named<DeconvVariant<Filters>>& named, const Filters& filters) {
  SCOPED_TRACE(named.name);
  const nn::Window window = named.window();
  // Two inputs and three outputs differ in number, so weights read in the wrong channel order do
  // not go unnoticed.
  const GappedTensor<T> input({2, 3, 5}, randomValues<T>(30, 1));
  // The input spread by stride and kernel, less the pads on all sides. There is no border value in
  // this direction.
  const Size size = kPads.inside(window.extent(input.size())).size();
  const GappedTensor<T> output({3, size.height, size.width});
  const FilterCall<Filters> call{input, output, filters, kPads};
  named.variant(&call);
  EXPECT_EQ(valuesOf(output), test::plainDeconvolution(input, filters, window, 1, output.shape()));
}

TEST(FilterVariants, FloatOnesComputeTheWindowOfTheirName) {
  const auto weights = randomValues<float>(kEnoughWeights, 2);
  // Both signs occur, so a dropped or exchanged bias changes a whole channel.
  const float bias[] = {1, -2, 3};
  const nn::FloatFilters filters{weights.data(), bias};
  for (const auto& named : kFloatConvs) expectConvolution(named, filters);
  for (const auto& named : kFloatDeconvs) expectDeconvolution(named, filters);
}

TEST(FilterVariants, ByteOnesComputeTheWindowOfTheirName) {
  const auto weights = randomValues<u8>(kEnoughWeights, 2);
  const i32 bias[] = {1000, -2000, 3000};
  // Input, weights and output have different zeros, 120, 130 and 128, so they cannot be exchanged
  // unnoticed. The scale is 1 / 2^10, and the bias is added before it.
  const nn::ByteFilters filters{weights.data(), bias, 120, 130, 128, {1, 10}};
  for (const auto& named : kByteConvs) expectConvolution(named, filters);
  for (const auto& named : kByteDeconvs) expectDeconvolution(named, filters);
}

}  // namespace
}  // namespace lowlux::vynet
