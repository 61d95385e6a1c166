// The kernel class of the Deconvolution layer.
#include "vynet/ops/batch.h"
#include "vynet/ops/filters/any_window.h"
#include "vynet/ops/filters/variants.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

constexpr const char* kFloatPath = "mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide";
constexpr const char* kBytePath = "mf_Vyn_DeConv_Quant_OpEnv_KnlSlide";

// In both paths, groups that do not divide the channels are left for the general routine to refuse.
Result deconvolveFloats(const VynDeconvArgs& call, const nn::Window& window, int groups) {
  const FloatDeconv* variant = chooseFloatDeconv(window);
  if (!variant || !call.splitsInto(groups)) {
    return report(mf_Vyn_DeConv_C_FL(call.input, call.output, window, groups, call.filters),
                  kFloatPath, "Error: mf_Vyn_DeConv_C_FL.");
  }
  const nn::Shape full = fullResultOf(window, call.input.size(), call.output.channels);
  if (checkCut(full, call.pads, call.output.shape()) != kOk) {
    return report(kErrArgument, kFloatPath, "[ERROR] mf_Vyn_CutBorder3D_Neon_FL");
  }
  runGroups(*variant, call, groups);
  return kOk;
}

Result deconvolveBytes(const VynDeconvArgsU8& call, const nn::Window& window, int groups) {
  const ByteDeconv* variant = chooseByteDeconv(window);
  if (!variant || !call.splitsInto(groups)) {
    return report(mf_Vyn_DeConv_C_Qua(call.input, call.output, window, groups, call.filters),
                  kBytePath, "[ERROR] mf_Vyn_DeConv_C_Qua.");
  }
  const nn::Shape full = fullResultOf(window, call.input.size(), call.output.channels);
  if (!nn::isCutOf(full, call.pads, call.output.shape())) {
    return report(kErrArgument, kBytePath, "[ERROR] mf_Vyn_CutBorder3D_Neon_Quant");
  }
  runGroups(*variant, call, groups);
  return kOk;
}

Result mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide(const Layer& layer) {
  const auto& params = layer.params<DeconvolutionParams>();
  const FilterParams& filter = params.filter;
  const nn::FloatFilters filters =
      floatFiltersOf(layer, weightDimsOf(layer, filter), filter.biasFlag);
  if (const Result result = checkFilters(filters, filter.biasFlag, kFloatPath)) return result;
  return runBatch<float>(layer, [&](auto input, auto output) {
    const VynDeconvArgs call{input, output, filters, filter.pads};
    if (const Result result = deconvolveFloats(call, filter.window(), filter.groups)) return result;
    return applyFusedActivation(params.activation, layer.slopes(), output, kFloatPath,
                                {"deconvolution"});
  });
}

Result mf_Vyn_DeConv_Quant_OpEnv_KnlSlide(const Layer& layer) {
  const auto& params = layer.params<DeconvolutionParams>();
  const FilterParams& filter = params.filter;
  const nn::ByteFilters filters = byteFiltersOf(layer, weightDimsOf(layer, filter), filter.biasFlag,
                                                params.multiplier, params.shift);
  if (const Result result = checkFilters(filters, filter.biasFlag, kBytePath)) return result;
  return runBatch<u8>(layer, [&](auto input, auto output) {
    return deconvolveBytes({input, output, filters, filter.pads}, filter.window(), filter.groups);
  });
}

}  // namespace

Result mf_Vyn_DeConv_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide(layer), thisFile(), "Error: %s.", kFloatPath);
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_DeConv_Quant_OpEnv_KnlSlide(layer), thisFile(), "Error: %s.", kBytePath);
  }
  return report(kErrUnsupported, thisFile(), "Error: Unsupported data element type.");
}

}  // namespace lowlux::vynet
