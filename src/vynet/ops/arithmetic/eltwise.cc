// The kernel class of the Eltwise layer: it chooses a variant and runs the batch through it.
#include "vynet/ops/arithmetic/eltwise_variants.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// A layer with more inputs than this is refused by inputsMatchOutput.
constexpr int kMaxInputs = 20;
constexpr char kBadMethod[] = "[ERROR] The type of eltwise.";

using Variant = Result (*)(const EltwiseJob&);

bool hasSingleInput(const Layer& layer) {
  bool found = false;
  for (int i = 0; i < layer.inputCount(); ++i) found |= isSingle(shapeOf(layer.input(i)));
  return found;
}

bool inputsMatchOutput(const Layer& layer) {
  bool match = layer.inputCount() <= kMaxInputs;
  for (int i = 0; i < layer.inputCount(); ++i) match &= sameKind(layer.input(i), layer.output());
  return match;
}

// True for two inputs whose channel counts differ but both divide the output's, such as 1 and 6,
// or 2 and 3, into 6. Equal counts are left to the plain products.
bool repeatsChannels(const Layer& layer) {
  if (layer.inputCount() != 2) return false;
  const int a = layer.input(0).dims.c, b = layer.input(1).dims.c, all = layer.output().dims.c;
  return a != b && all % a == 0 && all % b == 0;
}

// Each channel of an input serves a run of the output's.
Result multiplyRepeatingChannels(const EltwiseJob& job) {
  const auto a = job.inputs[0], b = job.inputs[1];
  const int channels = job.output.channels;
  // Only height and width are compared, as repeatsChannels has already settled that the channel
  // counts divide evenly.
  if (a.size() != job.output.size() || b.size() != job.output.size()) return kErrArgument;
  // Dividing by the run length groups neighbouring channels. With 6 output channels and 2 in a,
  // the run is 3: outputs 0 to 2 read channel 0 of a, and 3 to 5 read channel 1.
  nn::fillPositions(job.output, [&](int c, int y, int x) {
    return a.at(c / (channels / a.channels), y, x) * b.at(c / (channels / b.channels), y, x);
  });
  return kOk;
}

// Null for a product of one input without factors.
Variant chooseVariant(const Layer& layer) {
  const EltwiseMethod method = layer.params<EltwiseParams>().method;
  const bool alone = layer.inputCount() == 1;
  // A maximum of one input also lands here and is refused by the variant, which needs two.
  if (method == VYN_ELTWISEMETHOD_MAX) return mf_Vyn_EltwiseMAX_Neon_FL;
  if (method == VYN_ELTWISEMETHOD_SUM) {
    return alone ? mf_Vyn_EltwiseSumChl_Neon_FL : mf_Vyn_EltwiseSum_Neon_FL;
  }
  // What is left by now is a product. A lone input needs the blob for its factors.
  if (alone) return layer.blobCount() > 0 ? mf_Vyn_EltwiseMULChl_Neon_FL : nullptr;
  if (repeatsChannels(layer)) return multiplyRepeatingChannels;
  // If the output is 1 x 1 as well, nothing has to be spread over a plane and the plain product
  // will do.
  if (hasSingleInput(layer) && !isSingle(shapeOf(layer.output()))) {
    return mf_Vyn_EltwiseMUL_Inp1x1_Neon_FL;
  }
  return mf_Vyn_EltwiseMUL_Neon_FL;
}

Result mf_Vyn_EltwiseCommon_Neon_FL(const Layer& layer) {
  const auto& params = layer.params<EltwiseParams>();
  // chooseVariant takes whatever is neither a maximum nor a sum for a product, so values past the
  // last method must stop here.
  if (params.method > VYN_ELTWISEMETHOD_MUL) return report(kErrUnsupported, __func__, kBadMethod);
  const auto variant = chooseVariant(layer);
  if (!variant) return report(kErrArgument, __func__, "[ERROR] The input size of eltwise sum.");
  if (!inputsMatchOutput(layer)) return kErrArgument;
  for (int n = 0; n < layer.output().dims.n; ++n) {
    // One blob fills both pointers because a variant reads at most one of them. The coefficients
    // stay empty, so a sum of several inputs adds them unweighted.
    EltwiseJob job = {.output = itemOf<float>(layer.output(), n),
                      .addends = layer.channelData<float>(0),
                      .factors = layer.channelData<float>(0)};
    for (int i = 0; i < layer.inputCount(); ++i) {
      job.inputs.push_back(itemOf<const float>(layer.input(i), n));
    }
    Result result = variant(job);
    // The activation rewrites the output in place, so it runs only once the variant has succeeded.
    // The first failure leaves the later items unprocessed.
    if (result == kOk) {
      result = applyFusedActivation(params.activation, layer.slopes(), job.output, __func__,
                                    {"Eltwise"});
    }
    if (result != kOk) return result;
  }
  return kOk;
}

EltwiseJobU8 byteJobOf(const Layer& layer, int n) {
  const auto& params = layer.params<EltwiseParams>();
  EltwiseJobU8 job = {.output = itemOf<u8>(layer.output(), n),
                      .zeroPoint = layer.output().zeroPoint};
  for (int i = 0; i < layer.inputCount(); ++i) {
    // The bound keeps the read inside multipliers. A product may have more inputs than that, since
    // it uses only the first factor; a sum is limited by the caller. A multiplier of 3 with a
    // shift of 2 gives 0.75.
    const float factor = i < kMaxMultipliers ? factorOf(params.multipliers[i], params.shift) : 0;
    job.inputs.push_back({itemOf<const u8>(layer.input(i), n), layer.input(i).zeroPoint, factor});
  }
  return job;
}

Result mf_Vyn_Eltwise_Neon_Qua(const Layer& layer) {
  const EltwiseMethod method = layer.params<EltwiseParams>().method;
  const bool adds = method == VYN_ELTWISEMETHOD_SUM;
  if (method > VYN_ELTWISEMETHOD_MUL) return report(kErrArgument, __func__, kBadMethod);
  if (method == VYN_ELTWISEMETHOD_MAX) {
    return report(kErrUnsupported, __func__, "[ERROR] Unsupport Eltwise (VYN_ELTWISEMETHOD_MAX).");
  }
  // A sum of one input passes this test and is refused later by its variant, which wants at least
  // two.
  if (!adds && layer.inputCount() == 1) {
    return report(kErrArgument, __func__, "[ERROR] Unsupported Eltwise Quant.");
  }
  // A sum weighs each input by its own multiplier, hence the second limit.
  if (!inputsMatchOutput(layer) || (adds && layer.inputCount() > kMaxMultipliers)) {
    return kErrArgument;
  }
  const auto variant = adds                    ? mf_Vyn_EltwiseSum_Neon_Quant
                       : hasSingleInput(layer) ? mf_Vyn_EltwiseMUL_Inp1x1_Neon_Quant
                                               : mf_Vyn_EltwiseMUL_Neon_Quant;
  for (int n = 0; n < layer.output().dims.n; ++n) {
    if (const Result result = variant(byteJobOf(layer, n))) return result;
  }
  return kOk;
}

}  // namespace

Result mf_Vyn_Eltwise_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    const Result result = mf_Vyn_EltwiseCommon_Neon_FL(layer);
    return report(result, thisFile(), "Error: mf_Vyn_EltwiseCommon_Neon_FL. %d", result);
  }
  if (!isU8(layer.input())) return reportDataType(thisFile());
  const Result result = mf_Vyn_Eltwise_Neon_Qua(layer);
  return report(result, thisFile(), "Error: mf_Vyn_Eltwise_Neon_Qua. %d", result);
}

}  // namespace lowlux::vynet
