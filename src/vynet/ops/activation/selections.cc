// The kernel classes that compare values with each other: EqualSelect with a second input, MaxMask
// and ChannelMaxNorm with the largest channel at their position.
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// Calls visit(y, x, the largest of all channels there).
template <typename Visit>
void forEachPosition(nn::ConstTensor<float> src, Visit visit) {
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x) {
      // lowest() and not min(), which for floats is the smallest positive number and would hide
      // channels that are all negative.
      float largest = std::numeric_limits<float>::lowest();
      for (int c = 0; c < src.channels; ++c) largest = std::max(largest, src.at(c, y, x));
      visit(y, x, largest);
    }
  }
}

// Exact comparison works because the largest is a copy of one of the values. Ties are all marked:
// channels 2, 5, 5 give 0, 1, 1.
void markMaxima(nn::ConstTensor<float> src, nn::Tensor<float> dst) {
  forEachPosition(src, [&](int y, int x, float largest) {
    for (int c = 0; c < src.channels; ++c) dst.at(c, y, x) = src.at(c, y, x) == largest ? 1 : 0;
  });
}

// Each value as a share of the largest, without the small shares, and then as a share of their sum.
void mf_Vyn_ChannelMaxNorm_Neon_FL(nn::ConstTensor<float> src, const ChannelMaxNormParams& params,
                                   nn::Tensor<float> dst) {
  // With a threshold of 0.3 and a negligible epsilon, channels 4, 2, 1 have the shares 1, 0.5 and
  // 0.25. The last is dropped, the sum is 1.5, and the results are about 0.67, 0.33 and 0.
  forEachPosition(src, [&](int y, int x, float largest) {
    float sum = 0;
    for (int c = 0; c < src.channels; ++c) {
      const float share = src.at(c, y, x) / (params.epsilon + largest);
      dst.at(c, y, x) = share <= params.threshold ? 0 : share;
      sum += dst.at(c, y, x);
    }
    // This needs a second loop, since the sum is known only after all channels. A positive epsilon
    // makes the result 0, not 0 / 0, where each share was dropped.
    for (int c = 0; c < src.channels; ++c) dst.at(c, y, x) /= params.epsilon + sum;
  });
}

Result mf_Vyn_EqualSelect_Neon_FL_InterFace(nn::ConstTensor<float> first,
                                            nn::ConstTensor<float> second, nn::Tensor<float> dst) {
  if (first.shape() != dst.shape()) return reportShapes(first, dst, __func__);
  // The second input may have more channels than the output; the surplus is not read.
  if (second.size() != dst.size() || second.channels < dst.channels) {
    return reportShapes(second, dst, __func__);
  }
  for (int c = 0; c < dst.channels; ++c) {
    // Keeps a value where both inputs are exactly equal and writes 0 elsewhere. An equal pair of
    // zeros therefore looks the same as a mismatch.
    std::ranges::transform(first.values(c), second.values(c), dst.values(c).begin(),
                           [](float a, float b) { return a == b ? a : 0; });
  }
  return kOk;
}

Result mf_Vyn_EqualSelect_OpEnv_Neon_FL(const Layer& layer) {
  // An op with a single input is compared with itself, so its values come through unchanged,
  // except that a NaN, which equals nothing, becomes 0.
  const VynTensor& second = layer.input(layer.inputCount() > 1 ? 1 : 0);
  if (!isFloat(layer.input()) || !sameKind(second, layer.output())) return kErrArgument;
  // runBatch hands over items of the first input only. The counter fetches the matching item of
  // the second, which relies on one call per item, in order.
  int n = 0;
  const Result result = runBatch<float>(layer, [&](auto first, auto dst) {
    return mf_Vyn_EqualSelect_Neon_FL_InterFace(first, itemOf<const float>(second, n++), dst);
  });
  return report(result, __func__, "[ERROR] mf_Vyn_EqualSelect_Neon_FL_InterFace.");
}

}  // namespace

// The output's type is tested here, those of the inputs one level down, where a mismatch is
// kErrArgument instead of kErrUnsupported.
Result mf_Vyn_EqualSelect_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.output())) {
    return report(mf_Vyn_EqualSelect_OpEnv_Neon_FL(layer), thisFile(),
                  "[ERROR] mf_Vyn_EqualSelect_OpEnv_Neon_FL.");
  }
  return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported data type in EqualSelect.");
}

Result mf_Vyn_MaxMask_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) return mapBatch<float>(layer, thisFile(), markMaxima);
  return reportDataType(thisFile());
}

// Only floats are normalised. Bytes get a message of their own, and other types the general one.
Result mf_Vyn_ChannelMaxNorm_OpEnv_Forward(const Layer& layer) {
  if (isFloat(layer.input())) {
    return mapBatch<float>(layer, thisFile(), [&](auto src, auto dst) {
      mf_Vyn_ChannelMaxNorm_Neon_FL(src, layer.params<ChannelMaxNormParams>(), dst);
    });
  }
  if (isU8(layer.input())) {
    return report(kErrUnsupported, thisFile(), "[ERROR] Unsupported Data Type(U8)");
  }
  return reportDataType(thisFile());
}

}  // namespace lowlux::vynet
