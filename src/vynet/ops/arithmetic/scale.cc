// A factor and an addend for each channel: the Scale and Mean_Normal kernels.
#include "vynet/ops/arithmetic/scale.h"

#include <cmath>

#include "vynet/ops/batch.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

Result mf_Vyn_Scale_Float_OpEnv_Neon_KnlSlide(const Layer& layer) {
  // Kept for the lambda below, in which __func__ would name its call operator.
  const Origin origin = __func__;
  // The scales are indexed by channel, so another layout would be read wrongly.
  if (layer.blob(0).layout != VYN_LAYOUT_PER_CHANNEL) {
    return report(kErrArgument, origin, "[ERROR] The layout of parameter data (%d).",
                  layer.blob(0).layout);
  }
  const float* scales = layer.channelData<float>(0);
  // The layer says which blob holds the biases. They are required, just as the scales are.
  const float* biases = layer.channelData<float>(layer.biasIndex());
  if (!scales || !biases) return reportShortBlob(origin);
  return runBatch<float>(layer, [&](auto src, auto dst) {
    // mf_Vyn_ScaleBias_Neon_FL only asserts equal shapes, so the error has to be returned from
    // here.
    if (src.shape() != dst.shape()) return kErrArgument;
    mf_Vyn_ScaleBias_Neon_FL(src, biases, scales, dst);
    return applyFusedActivation(layer.params<ScaleParams>().activation, layer.slopes(), dst, origin,
                                {"scale"});
  });
}

// The zero points of input and output are part of the biases.
Result scaleBytes(const Layer& layer) {
  const auto& params = layer.params<ScaleParams>();
  const float factor = factorOf(params.multiplier, params.shift);
  const u8* scales = layer.channelData<u8>(0);
  const i32* biases = layer.channelData<i32>(layer.biasIndex());
  if (!scales || !biases) return reportShortBlob(__func__);
  const auto scaleZero = static_cast<float>(layer.blob(0).zeroPoint);
  return mapBatch<u8>(layer, __func__, [&](auto src, auto dst) {
    nn::fillPositions(dst, [&](int c, int y, int x) {
      // The slope depends on the channel alone. The scale's zero point is removed here, while the
      // source byte is used raw.
      const float slope = factor * (scales[c] - scaleZero);
      // With slope 0.5, input zero point 4 and output zero point 10, the bias is 10 - 2 = 8. Byte
      // 8 then gives 8.5 + 4 = 12.5, truncated to 12, which equals 10 + 0.5 * (8 - 4).
      return truncateTo<u8>((static_cast<float>(biases[c]) + 0.5f) + slope * src.at(c, y, x));
    });
  });
}

template <typename T>
void subtractMeans(const Layer& layer) {
  const auto& params = layer.params<MeanNormalParams>();
  forEachItem<T, float>(layer, [&](auto src, auto dst) {
    nn::fillPositions(dst, [&](int c, int y, int x) {
      // The mean is taken off before scaling, in float, so bytes below it turn negative. Value 130
      // with mean 128 and scale 0.5 gives 1.
      return params.scales[c] * (src.at(c, y, x) - params.means[c]);
    });
  });
}

Result mf_Vyn_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide(const Layer& layer) {
  const VynTensor& in = layer.input();
  const VynTensor& out = layer.output();
  if (!(isFloat(in) || isU8(in)) || !isFloat(out)) {
    return report(kErrArgument, __func__, "[ERROR] Data Type.");
  }
  // The means sit in an array of fixed length that is indexed by channel, so its length limits the
  // channels.
  if (in.dims.c > std::ssize(MeanNormalParams{}.means)) return kErrArgument;
  // forEachItem gives no result to pass on here, so batch size and shape are compared beforehand.
  if (in.dims.n != out.dims.n || shapeOf(in) != shapeOf(out)) return kErrArgument;
  // The type test above lets only u8 or float through, so exactly one of these two calls runs.
  if (isU8(in)) subtractMeans<u8>(layer);
  if (isFloat(in)) subtractMeans<float>(layer);
  return kOk;
}

}  // namespace

void mf_Vyn_ScaleBias_Neon_FL(nn::ConstTensor<float> src, const float* biases, const float* scales,
                              nn::Tensor<float> dst) {
  // The assertion vanishes when NDEBUG is defined, so callers must make sure of equal shapes
  // themselves.
  assert(src.shape() == dst.shape());
  nn::fillPositions(
      dst, [&](int c, int y, int x) { return std::fma(src.at(c, y, x), scales[c], biases[c]); });
}

Result mf_Vyn_Scale_OpEnv_Forward(const Layer& layer) {
  if (isU8(layer.input())) return scaleBytes(layer);
  if (!isFloat(layer.input())) return reportDataType(thisFile());
  return report(mf_Vyn_Scale_Float_OpEnv_Neon_KnlSlide(layer), thisFile(),
                "[ERROR] mf_Vyn_Scale_Float_OpEnv_Neon_KnlSlide.");
}

Result mf_Vyn_Mean_Normal_OpEnv_Forward(const Layer& layer) {
  return report(mf_Vyn_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide(layer), thisFile(),
                "[ERROR] mf_Vyn_Mean_Normal_FLOAT_Neon_OpEnv_KnlSlide.");
}

}  // namespace lowlux::vynet
