// The mean, sum or maximum of all channels, or the mean or sum of each plane.
#include "nn/values/lane_sum.h"
#include "vynet/ops/batch.h"
#include "vynet/ops/kernels.h"

namespace lowlux::vynet {
namespace {

// Logs both shapes and gives the caller its kErrArgument in one step.
Result reportSizes(nn::Shape src, nn::Shape dst, Origin origin) {
  return report(
      kErrArgument, origin,
      "iInpOriHgt: %d, iInpOriWth: %d, size: %d, iInpOriChnl: %d, pstOutImg->iImgChnl: %d",
      src.height, src.width, src.height * src.width, src.channels, dst.channels);
}

Result reportType(ReductionType type, Origin origin) {
  return report(kErrArgument, origin, "[Error]: Unsupported Reduction Type (%d).", type);
}

Result mf_Vyn_Reduction_C_Neon_FL(nn::Tensor<const float> src, ReductionType type,
                                  nn::Tensor<float> dst) {
  // The output keeps the height and width but has a single channel.
  if (dst.shape() != nn::Shape{1, src.height, src.width}) {
    return reportSizes(src.shape(), dst.shape(), __func__);
  }
  // The lambda treats whatever is neither a maximum nor a sum as a mean, so other types must be
  // refused first.
  if (type != kReduceMean && type != kReduceSum && type != kReduceMax) {
    return reportType(type, __func__);
  }
  nn::fillPositions(dst, [&](int, int y, int x) {
    // Starting from the lowest float lets a maximum below zero come through: -3 and -1 give -1.
    float sum = 0, largest = std::numeric_limits<float>::lowest();
    for (int c = 0; c < src.channels; ++c) {
      sum += src.at(c, y, x);
      largest = std::max(largest, src.at(c, y, x));
    }
    // Sum and maximum are both gathered in one pass and the type picks one. Channels 1, 2 and 6
    // give a sum of 9, a mean of 3 and a maximum of 6.
    return type == kReduceMax ? largest : type == kReduceSum ? sum : sum / src.channels;
  });
  return kOk;
}

Result mf_Vyn_Reduction_HW_Neon_FL(nn::Tensor<const float> src, ReductionType type,
                                   nn::Tensor<float> dst) {
  if (dst.shape() != nn::Shape{src.channels, 1, 1}) {
    return reportSizes(src.shape(), dst.shape(), __func__);
  }
  // A maximum is offered over channels only, so here it counts as an unsupported type.
  if (type != kReduceMean && type != kReduceSum) return reportType(type, __func__);
  // Dividing by 1 lets a sum share the loop with the mean. A plane of 2 x 3 has a divisor of 6.
  const float divisor = type == kReduceMean ? static_cast<float>(src.size().area()) : 1;
  for (int c = 0; c < src.channels; ++c) {
    dst.at(c, 0, 0) = nn::sumInFourLanes(src.values(c)) / divisor;
  }
  return kOk;
}

Result mf_Vyn_Reduction_Neon_FL(const Layer& layer) {
  const auto& params = layer.params<ReductionParams>();
  // Chosen once for the whole batch. Both kernels have the same signature, so either fits the
  // lambda below.
  const auto reduce =
      params.overChannels() ? mf_Vyn_Reduction_C_Neon_FL : mf_Vyn_Reduction_HW_Neon_FL;
  return runBatch<float>(layer, [&](auto src, auto dst) { return reduce(src, params.type, dst); });
}

}  // namespace

Result mf_Vyn_Reduction_OpEnv_Forward(const Layer& layer) {
  const auto& params = layer.params<ReductionParams>();
  if (!isFloat(layer.input())) return reportDataType(thisFile());
  // The kernel choice takes whatever is not over channels as over planes, so other axes must stop
  // here.
  if (!params.overChannels() && !params.overPlanes()) {
    return report(kErrArgument, thisFile(), "Unsupportedattribute of axis in ReductionOp.");
  }
  return report(mf_Vyn_Reduction_Neon_FL(layer), thisFile(), "[Error]: mf_Vyn_Reduction_Neon_FL.");
}

}  // namespace lowlux::vynet
