// InstanceNorm gives each plane a mean of 0 and a variance of 1; NormalizeNN gives the channels of
// each position a length of 1.
#include <cmath>

#include "nn/values/lane_sum.h"
#include "nn/values/requantise.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/fused_activation.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// dst = bias + scale * (src - mean) / deviation
void standardise(std::span<const float> src, float epsilon, float scale, float bias, float* dst) {
  constexpr int kBlock = 4;
  const auto count = static_cast<float>(src.size());
  // The mean must be complete before the squares are summed around it. Both passes end before the
  // first write, so dst may be the memory of src.
  const float mean = nn::sumInFourLanes(src, kBlock) / count;
  const float squares =
      nn::sumInFourLanes(src, kBlock, [mean](float x) { return (x - mean) * (x - mean); });
  // A positive epsilon keeps the root above zero for a plane whose values are all equal.
  const float factor = scale / std::sqrt(epsilon + squares / count);
  // Folding the mean into the addend leaves one multiplication and one addition per value. For
  // values 1 and 3, scale 2, bias 5 and epsilon 0, the factor is 2 and the addend 1, giving 3 and
  // 7.
  const float addend = bias - mean * factor;
  std::ranges::transform(src, dst, [=](float x) { return addend + factor * x; });
}

Result mf_Vyn_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide(const Layer& layer) {
  // Taken outside the lambda, where __func__ would name the lambda's own call operator.
  const Origin origin = __func__;
  const auto& params = layer.params<InstanceNormParams>();
  const bool affine = params.affine == params.kScaleAndBias;
  const float* scales = layer.channelData<float>(0);
  const float* biases = layer.channelData<float>(1);
  // The blobs are needed only in affine mode; otherwise the null pointers go unread and scale 1
  // with bias 0 applies.
  if (affine && (!scales || !biases)) return reportShortBlob(origin);
  return runBatch<float>(layer, [&](auto src, auto dst) {
    if (src.shape() != dst.shape()) return kErrArgument;
    for (int c = 0; c < src.channels; ++c) {
      const float scale = affine ? scales[c] : 1;
      const float bias = affine ? biases[c] : 0;
      standardise(src.values(c), params.epsilon, scale, bias, dst.row(c, 0));
    }
    return applyFusedActivation(params.activation, layer.slopes(), dst, origin,
                                {"InstanceNorm", "[ERROR]:"});
  });
}

// The caller names the type of the sum: i64 keeps the byte total exact, and float holds the
// squares. Rows are fetched one by one, so they need not be adjacent.
template <typename Sum, typename Term>
Sum sumOf(Plane<const u8> plane, Term term) {
  Sum sum = 0;
  for (int y = 0; y < plane.height; ++y) {
    for (int x = 0; x < plane.width; ++x) sum += term(plane.row(y)[x]);
  }
  return sum;
}

// The mean is rounded down to a byte, and the variance taken around that.
Result standardiseBytes(const Layer& layer) {
  const float inputScale = layer.input().scale;
  // The variance below is in byte steps, so epsilon is brought to the same unit: 1 at an input
  // scale of 0.5 becomes 4.
  const float epsilon = layer.params<InstanceNormParams>().epsilon / (inputScale * inputScale);
  const auto zeroPoint = static_cast<u8>(layer.output().zeroPoint);
  return mapBatch<u8>(layer, __func__, [&](auto src, auto dst) {
    const i64 count = src.size().area();
    for (int c = 0; c < src.channels; ++c) {
      // Bytes 10 and 13 have the integer mean 11, so they centre to -1 and 2 and their variance
      // comes out as 2.5.
      const i64 mean = sumOf<i64>(src.plane(c), std::identity{}) / count;
      const auto centred = [mean](u8 byte) { return static_cast<float>(byte - mean); };
      const float squares =
          sumOf<float>(src.plane(c), [&](u8 byte) { return centred(byte) * centred(byte); });
      const double deviation = std::sqrt(double{epsilon + squares / static_cast<float>(count)});
      // The input scale cancels between value and deviation, which leaves only the output's. With
      // a deviation of 2 and an output scale of 0.25 the factor is 2: a byte 3 above the mean
      // moves 6 steps, which stands for 1.5.
      const auto factor = static_cast<float>(1 / (deviation * layer.output().scale));
      nn::mapValues(src.channel(c), dst.channel(c),
                    [&](u8 byte) { return nn::requantise(centred(byte), factor, zeroPoint); });
    }
  });
}

void mf_Vyn_NormalizeNN_Neon_FL(nn::Tensor<const float> src, float epsilon, nn::Tensor<float> dst) {
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x) {
      // Starting from a positive epsilon keeps the divisor above zero where the channels are all
      // 0.
      float squares = epsilon;
      for (int c = 0; c < src.channels; ++c) squares += src.at(c, y, x) * src.at(c, y, x);
      const auto factor = static_cast<float>(1 / std::sqrt(double{squares}));
      // Runs after the squares are complete, so src and dst may share memory. Channels 3 and 4
      // with epsilon 0 have length 5 and become 0.6 and 0.8.
      for (int c = 0; c < src.channels; ++c) dst.at(c, y, x) = src.at(c, y, x) * factor;
    }
  }
}

Result mf_Vyn_NormalizeNN_OpEnv_Neon_FL(const Layer& layer) {
  const auto& params = layer.params<NormalizeParams>();
  if (params.mode != 1 || params.order != 2) {
    return report(kErrUnsupported, __func__, "[ERROR] Unsupported param in NormalizeNN.");
  }
  // The kernel writes dst by the extents of src and returns nothing, so a mismatch has to be
  // caught before the loop over the items.
  if (!alike(layer.input(), layer.output())) {
    return report(kErrArgument, __func__, "[ERROR] mf_Vyn_NormalizeNN_Neon_FL.");
  }
  forEachItem<float>(
      layer, [&](auto src, auto dst) { mf_Vyn_NormalizeNN_Neon_FL(src, params.epsilon, dst); });
  return kOk;
}

}  // namespace

Result mf_Vyn_InstanceNorm_OpEnv_Forward(const Layer& layer) {
  if (isU8(layer.input())) return standardiseBytes(layer);
  if (!isFloat(layer.input())) {
    return report(kErrArgument, thisFile(), "[ERROR] The data type is wrong.");
  }
  return report(mf_Vyn_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide(layer), thisFile(),
                "[ERROR] mf_Vyn_InstanceNorm_FLOAT_Neon_OpEnv_KnlSlide");
}

Result mf_Vyn_NormalizeNN_OpEnv_Forward(const Layer& layer) {
  // Bytes are answered with kErrUnsupported, other non-float types with kErrArgument.
  if (isU8(layer.input())) {
    return report(kErrUnsupported, thisFile(), "[ERROR] Unsuported Data Type (U8) in NormalizeNN.");
  }
  if (!isFloat(layer.input())) {
    return report(kErrArgument, thisFile(), "[ERROR] The data type is wrong in NormalizeNN.");
  }
  return report(mf_Vyn_NormalizeNN_OpEnv_Neon_FL(layer), thisFile(),
                "[ERROR] mf_Vyn_NormalizeNN_OpEnv_Neon_FL.");
}

}  // namespace lowlux::vynet
