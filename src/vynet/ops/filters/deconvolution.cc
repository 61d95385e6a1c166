// The kernel class of the Deconvolution layer.
#include "vynet/ops/batch.h"
#include "vynet/ops/filters/any_window.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// The origins of the messages below, and the names that the layer entry reports.
constexpr const char* kFloatPath = "mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide";
constexpr const char* kBytePath = "mf_Vyn_DeConv_Quant_OpEnv_KnlSlide";

Result mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide(const Layer& layer) {
  const auto& params = layer.params<DeconvolutionParams>();
  const FilterParams& filter = params.filter;
  // weightDimsOf treats a group count below 1 as 1, so the dimensions can be worked out before the
  // groups are checked.
  const nn::FloatFilters filters =
      floatFiltersOf(layer, weightDimsOf(layer, filter), filter.biasFlag);
  if (const Result result = checkFilters(filters, filter.biasFlag, kFloatPath)) return result;
  return runBatch<float>(layer, [&](auto input, auto output) {
    const Result result =
        mf_Vyn_DeConv_C_FL(input, output, filter.window(), filter.groups, filters);
    // Returning here keeps the activation from running over an output that was not written.
    if (result != kOk) return report(result, kFloatPath, "Error: mf_Vyn_DeConv_C_FL.");
    return applyFusedActivation(params.activation, layer.slopes(), output, kFloatPath,
                                {"deconvolution"});
  });
}

Result mf_Vyn_DeConv_Quant_OpEnv_KnlSlide(const Layer& layer) {
  const auto& params = layer.params<DeconvolutionParams>();
  const FilterParams& filter = params.filter;
  // The input's zero point stays in the filters, unlike in the byte convolution, because a
  // deconvolution has no border to fill with it.
  const nn::ByteFilters filters = byteFiltersOf(layer, weightDimsOf(layer, filter), filter.biasFlag,
                                                params.multiplier, params.shift);
  // Missing biases are an error only when the flag asks for them.
  if (const Result result = checkFilters(filters, filter.biasFlag, kBytePath)) return result;
  return runBatch<u8>(layer, [&](auto input, auto output) {
    // No fused activation follows on this path; the routine's output is final.
    return report(mf_Vyn_DeConv_C_Qua(input, output, filter.window(), filter.groups, filters),
                  kBytePath, "[ERROR] mf_Vyn_DeConv_C_Qua.");
  });
}

}  // namespace

Result mf_Vyn_DeConv_OpEnv_Forward(const Layer& layer) {
  // The input's type alone decides. A float input with a byte output is refused later, by
  // runBatch, once the filters have passed their check.
  if (isFloat(layer.input())) {
    return report(mf_Vyn_DeConv_FLOAT_OpEnv_KnlSlide(layer), thisFile(), "Error: %s.", kFloatPath);
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_DeConv_Quant_OpEnv_KnlSlide(layer), thisFile(), "Error: %s.", kBytePath);
  }
  return report(kErrUnsupported, thisFile(), "Error: Unsupported data element type.");
}

}  // namespace lowlux::vynet
