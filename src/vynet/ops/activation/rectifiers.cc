// The kernel classes that cut off or flatten part of the range: ReLU, ReLU6, PReLU and Clamp.
#include "nn/values/requantise.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// With 22 fractional bits a ratio of 0.5 is stored as 2097152. Ratios from 512 up do not fit the
// i32 that holds them.
constexpr int kReluScaleBits = 22;

// The slopes matter to PReLU only; ReLU and ReLU6 leave them at the default. The span is used
// within this call, so it may point straight into the weights.
Result rectifyFloats(const Layer& layer, ReluType type, std::span<const float> slopes = kNoSlope) {
  return runBatch<float>(
      layer, [&](auto src, auto dst) { return mf_Vyn_Relu_Neon_FL(src, dst, type, slopes); });
}

// Bytes from the input's zero point up are scaled by `above`, the others by belowOf(channel).
template <typename BelowOf>
Result rectifyBytes(const Layer& layer, Origin origin, nn::FixedScale above, BelowOf belowOf) {
  const int inputZero = static_cast<u8>(layer.input().zeroPoint);
  const auto outputZero = static_cast<u8>(layer.output().zeroPoint);
  return mapBatch<u8>(layer, origin, [&](auto src, auto dst) {
    for (int c = 0; c < dst.channels; ++c) {
      // Both sides share one shift, so what belowOf returns must be in the same fixed-point format
      // as above.multiplier, whatever the channel.
      const nn::FixedScale below{belowOf(c), above.shift};
      nn::mapValues(src.channel(c), dst.channel(c), [=](u8 q) {
        // The zero point stands for real 0, so the comparison splits negative from other values.
        // With an input zero of 128, q = 120 is -8 and takes the lower scale, while q = 128 is 0
        // and takes the upper. The difference is widened to 64 bits before it is scaled.
        return nn::requantise(i64{q - inputZero}, q < inputZero ? below : above, outputZero);
      });
    }
  });
}

Result mf_Vyn_ReLUCommon_Neon_Qua(const Layer& layer) {
  const float ratio = layer.input().scale / layer.output().scale;
  const nn::FixedScale scale{truncateTo<i32>(ratio * (1 << kReluScaleBits)), kReluScaleBits};
  // A multiplier of 0 below the zero point flattens all negative values to the output's zero
  // point.
  return rectifyBytes(layer, __func__, scale, [](int) { return 0; });
}

// Positive values use the multiplier from the parameters, negative ones the slope of their channel
// from the first blob. A null pointer means that the blob is too short, and is reported before any
// pixel is written.
Result mf_Vyn_PReLU_Quant_OpEnv_Neon_Quant(const Layer& layer) {
  const auto& params = layer.params<PReluParams>();
  const i32* slopes = layer.channelData<i32>(0);
  if (!slopes) return reportShortBlob(__func__);
  return rectifyBytes(layer, __func__, fixedScaleOf(params.multiplier, params.shift),
                      [slopes](int c) { return slopes[c]; });
}

// Each channel has its own pair of limits. The lower one is applied last, so it wins if the two
// should cross.
Result mf_Vyn_Clamp_Neon_FL_InterFace(const Layer& layer, const float* lower, const float* upper) {
  return mapBatch<float>(layer, __func__, [&](auto src, auto dst) {
    for (int c = 0; c < dst.channels; ++c) {
      nn::mapValues(src.channel(c), dst.channel(c), [low = lower[c], high = upper[c]](float x) {
        return std::max(low, std::min(x, high));
      });
    }
  });
}

Result mf_Vyn_Clamp_OpEnv_Neon_FL(const Layer& layer) {
  // The limits are indexed by channel, so another layout is refused before they are read.
  if (layer.blob(0).layout != VYN_LAYOUT_PER_CHANNEL) {
    return report(kErrArgument, __func__, "[ERROR] The data layerout of max_coee is wrong.");
  }
  // The upper limits come first among the blobs and the lower ones second, the reverse of the
  // order of the arguments below.
  const float* upper = layer.channelData<float>(0);
  const float* lower = layer.blobCount() > 1 ? layer.channelData<float>(1) : upper;
  if (!upper || !lower) return reportShortBlob(__func__);
  return report(mf_Vyn_Clamp_Neon_FL_InterFace(layer, lower, upper), __func__,
                "[ERROR] mf_Vyn_Clamp_Neon_FL_InterFace.");
}

}  // namespace

Result mf_Vyn_ReLU_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(rectifyFloats(layer, kReluPlain), thisFile(), "Error: mf_Vyn_Relu_Neon_FL");
  }
  if (isU8(layer.input())) return mf_Vyn_ReLUCommon_Neon_Qua(layer);
  return reportDataType(thisFile());
}

// Bytes are refused here, although plain ReLU takes them.
Result mf_Vyn_ReLU6_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(rectifyFloats(layer, kRelu6), thisFile(), "Error: mf_Vyn_Relu_Neon_FL");
  }
  return reportDataType(thisFile());
}

Result mf_Vyn_PReLU_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    const float* first = layer.channelData<float>(0);
    if (!first) return reportShortBlob(thisFile());
    // The span needs as many slopes as the output has channels, which is why a short blob is
    // turned away first.
    const std::span<const float> slopes(first, layer.output().dims.c);
    return report(rectifyFloats(layer, kReluParametric, slopes), thisFile(),
                  "Error: mf_Vyn_Relu_Neon_FL(PReLU)");
  }
  if (isU8(layer.input())) {
    return report(mf_Vyn_PReLU_Quant_OpEnv_Neon_Quant(layer), thisFile(),
                  "Error: mf_Vyn_PReLU_Quant_OpEnv_Neon_Quant.");
  }
  return report(kErrUnsupported, thisFile(), "Error: Unsupported Data Type in PReLU.");
}

Result mf_Vyn_Clamp_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return report(mf_Vyn_Clamp_OpEnv_Neon_FL(layer), thisFile(),
                  "[ERROR] mf_Vyn_Clamp_OpEnv_Neon_FL.");
  }
  return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported data type in Clamp.");
}

}  // namespace lowlux::vynet
