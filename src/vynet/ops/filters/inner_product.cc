/*
 * Runs a fully connected layer item by item, on float or on u8 values. The forward function picks
 * the path by the input's type; each path sets up and checks its filters once, before runBatch
 * hands it the first item, so one set of weights serves the whole batch. The float path then
 * activates each item in place, while the byte path ends with the product.
 */
#include "vynet/ops/filters/inner_product.h"

#include "nn/weighted/dense.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// A whole input of weights for each output value.
Dimensions matrixDimsOf(const Layer& layer) {
  // Only the number of output values counts, not their shape. A 512x7x7 input with 1000 outputs
  // gives {1000, 512, 7, 7}, so 25088 weights in each row.
  const Dimensions in = layer.input().dims;
  return {clampTo<i32>(shapeOf(layer.output()).count()), in.c, in.h, in.w};
}

Result mf_Vyn_InnerProduct_Float_OpEnv_Neon(const Layer& layer) {
  // Taken here because __func__ inside the lambda below would name the lambda's call operator, not
  // this kernel.
  const Origin origin = __func__;
  const auto& params = layer.params<InnerProductParams>();
  const nn::FloatFilters filters = floatFiltersOf(layer, matrixDimsOf(layer), params.biasFlag);
  if (const Result result = checkFilters(filters, params.biasFlag, origin)) return result;
  return runBatch<float>(layer, [&](auto input, auto output) {
    const FilterCall<nn::FloatFilters> job{input, output, filters};
    mf_Vyn_InnerProduct_Neon_FL(&job);
    return applyFusedActivation(params.activation, layer.slopes(), output, origin,
                                {.layer = "Eltwise", .plainKinds = "Common ReLU"});
  });
}

Result mf_Vyn_InnerProduct_Quant_OpEnv_Neon(const Layer& layer) {
  const auto& params = layer.params<InnerProductParams>();
  const nn::ByteFilters filters =
      byteFiltersOf(layer, matrixDimsOf(layer), params.biasFlag, params.multiplier, params.shift);
  if (const Result result = checkFilters(filters, params.biasFlag, __func__)) return result;
  return runBatch<u8>(layer, [&](auto input, auto output) {
    const VynInnerProductJobQua job{input, output, filters};
    mf_Vyn_InnerProduct_Neon_Quant(&job);
    return kOk;
  });
}

}  // namespace

void mf_Vyn_InnerProduct_Neon_FL(const FilterCall<nn::FloatFilters>* job) {
  // Float sums depend on the order of adding, so another DotOrder can change the last bits of the
  // output.
  nn::dense(job->input, job->filters, nn::DotOrder::kFourLanes, job->output);
}

void mf_Vyn_InnerProduct_Neon_Quant(const VynInnerProductJobQua* job) {
  nn::dense(job->input, job->filters, job->output);
}

Result mf_Vyn_InnerProduct_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_InnerProduct_Float_OpEnv_Neon(layer), thisFile(),
                  "[ERROR] mf_Vyn_InnerProduct_Float_OpEnv_Neon");
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_InnerProduct_Quant_OpEnv_Neon(layer), thisFile(),
                  "[ERROR] mf_Vyn_InnerProduct_Quant_OpEnv_Neon");
  }
  return reportDataType(thisFile());
}

}  // namespace lowlux::vynet
