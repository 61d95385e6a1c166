/*
 * Searches tables of the named variants for one that fits a window. Each lookup hands its own
 * table to one shared search, which walks it from the front. A null result means that no name
 * covers the window, and the caller must test for it before calling through the pointer. The
 * tables hold addresses of constants that live as long as the program, so a result never expires.
 * A variant added to the header is not found until it is listed here too.
 */
#include "vynet/ops/filters/variants.h"

namespace lowlux::vynet {
namespace {

// Element type and count are deduced from the list, so a ByteConv put in here does not compile.
// The order has no meaning as long as no two entries serve the same window with the same grouping.
constexpr std::array kFloatConvs = {
    &mf_Vyn_Conv2x2s1_Dw_Neon_FL,   &mf_Vyn_Conv3x3s1_Dw_Neon_FL,   &mf_Vyn_Conv3x3s2_Dw_Neon_FL,
    &mf_Vyn_Conv5x5s1_Dw_Neon_FL,   &mf_Vyn_Conv5x5s2_Dw_Neon_FL,   &mf_Vyn_Conv7x7s1_Dw_Neon_FL,
    &mf_Vyn_Conv7x7s2_Dw_Neon_FL,   &mf_Vyn_Conv7x6s1_Dw_Neon_FL,   &mf_Vyn_Conv1x1s1_Neon_FL,
    &mf_Vyn_Conv1x1s2_Neon_FL,      &mf_Vyn_Conv1x3s1_Neon_FL,      &mf_Vyn_Conv1x5s1_Neon_FL,
    &mf_Vyn_Conv1x7s1_Neon_FL,      &mf_Vyn_Conv3x1s1_Neon_FL,      &mf_Vyn_Conv5x1s1_Neon_FL,
    &mf_Vyn_Conv7x1s1_Neon_FL,      &mf_Vyn_Conv2x2s1_Neon_FL,      &mf_Vyn_Conv3x3s1_Neon_FL,
    &mf_Vyn_Conv3x3s2_Neon_FL,      &mf_Vyn_Conv3x3s1_Dil2_Neon_FL, &mf_Vyn_Conv3x3s1_Dil4_Neon_FL,
    &mf_Vyn_Conv3x3s1_Dil8_Neon_FL, &mf_Vyn_Conv4x4s4_Neon_FL,      &mf_Vyn_Conv5x5s1_Neon_FL,
    &mf_Vyn_Conv5x5s2_Neon_FL,      &mf_Vyn_Conv5x5s3_Neon_FL,      &mf_Vyn_Conv7x7s1_Neon_FL,
    &mf_Vyn_Conv7x7s2_Neon_FL,      &mf_Vyn_Conv7x7s3_Neon_FL,      &mf_Vyn_Conv9x9s1_Neon_FL,
};

// Shorter than the float table: 5x5 and 7x7 with stride 3, 9x9 and five of the depthwise shapes
// have no entry here.
constexpr std::array kByteConvs = {
    &mf_Vyn_Conv3x3s1_Dw_Neon_Quant,   &mf_Vyn_Conv3x3s2_Dw_Neon_Quant,
    &mf_Vyn_Conv7x7s1_Dw_Neon_Quant,   &mf_Vyn_Conv1x1s1_Gemm_Neon_Quant,
    &mf_Vyn_Conv1x1s2_Neon_Quant,      &mf_Vyn_Conv1x3s1_Neon_Quant,
    &mf_Vyn_Conv1x5s1_Neon_Quant,      &mf_Vyn_Conv1x7s1_Neon_Quant,
    &mf_Vyn_Conv3x1s1_Neon_Quant,      &mf_Vyn_Conv5x1s1_Neon_Quant,
    &mf_Vyn_Conv7x1s1_Neon_Quant,      &mf_Vyn_Conv2x2s1_Neon_Quant,
    &mf_Vyn_Conv3x3s1_Neon_Quant,      &mf_Vyn_Conv3x3s2_Neon_Quant,
    &mf_Vyn_Conv3x3s1_Dil2_Neon_Quant, &mf_Vyn_Conv3x3s1_Dil4_Neon_Quant,
    &mf_Vyn_Conv3x3s1_Dil8_Neon_Quant, &mf_Vyn_Conv4x4s4_Neon_Quant,
    &mf_Vyn_Conv5x5s1_Neon_Quant,      &mf_Vyn_Conv5x5s2_Neon_Quant,
    &mf_Vyn_Conv7x7s1_Neon_Quant,      &mf_Vyn_Conv7x7s2_Neon_Quant,
};

constexpr std::array kFloatDeconvs = {
    &mf_Vyn_DeConv2x2s2_Neon_FL, &mf_Vyn_DeConv3x3s1_Neon_FL_64, &mf_Vyn_DeConv3x3s2_Neon_FL,
    &mf_Vyn_DeConv4x4s1_Neon_FL, &mf_Vyn_DeConv4x4s2_Neon_FL,    &mf_Vyn_DeConv4x4s4_Neon_FL,
    &mf_Vyn_DeConv8x8s8_Neon_FL,
};

constexpr std::array kByteDeconvs = {
    &mf_Vyn_DeConv2x2s2_Neon_Quant, &mf_Vyn_DeConv3x3s1_Neon_Quant, &mf_Vyn_DeConv3x3s2_Neon_Quant,
    &mf_Vyn_DeConv4x4s1_Neon_Quant, &mf_Vyn_DeConv4x4s2_Neon_Quant, &mf_Vyn_DeConv4x4s4_Neon_Quant,
};

template <typename Variant, std::size_t kCount>
const Variant* choose(const std::array<const Variant*, kCount>& table, const nn::Window& window,
                      Grouping grouping = kOneGroup) {
  for (const Variant* variant : table) {
    // The shape alone does not decide: 3x3 with stride 1 is listed both as depthwise and as one
    // group, and the two read the weights differently.
    if (variant->grouping == grouping && variant->shape.serves(window)) return variant;
  }
  return nullptr;
}

}  // namespace

const FloatConv* chooseFloatConv(const nn::Window& window, Grouping grouping) {
  return choose(kFloatConvs, window, grouping);
}

const ByteConv* chooseByteConv(const nn::Window& window, Grouping grouping) {
  return choose(kByteConvs, window, grouping);
}

const FloatDeconv* chooseFloatDeconv(const nn::Window& window) {
  return choose(kFloatDeconvs, window);
}

const ByteDeconv* chooseByteDeconv(const nn::Window& window) {
  return choose(kByteDeconvs, window);
}

}  // namespace lowlux::vynet
