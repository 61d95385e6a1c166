/*
 * Applies the ReLU family to float tensors and maps a layer's activation code onto it. The kernel
 * checks its arguments, joins each plane into one long row where it can, and runs the loop for the
 * type. applyFusedActivation passes the same item as source and destination, so the work is done
 * in place.
 */
#include "vynet/ops/fused_activation.h"

#include "nn/values/activation.h"

namespace lowlux::vynet {
namespace {

template <typename T>
nn::Tensor<T> withFill(nn::Tensor<T> tensor) {
  // Gaps between the rows are included: 3 channels of 2x5 with a plane pitch of 12 become 3
  // channels of 1x12. The gaps get changed too, so they must not hold anything that matters.
  return {tensor.data, {tensor.channels, 1, static_cast<int>(tensor.planePitch)}};
}

}  // namespace

Result mf_Vyn_Relu_Neon_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst, ReluType type,
                           std::span<const float> slopes) {
  const int slopeCount = static_cast<int>(slopes.size());
  // Slopes are required even for the types that read none, which is why kNoSlope exists.
  if (!src.data || !dst.data || !slopes.data()) {
    return report(kErrArgument, __func__, "pfInpImgData: %p, pfOutImgData: %p, pfSlopeBuf: %p ",
                  address(src.data), address(dst.data), address(slopes.data()));
  }
  if (slopeCount != 1 && slopeCount != src.channels) {
    return report(kErrArgument, __func__, "iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d ",
                  slopeCount, src.channels, slopeCount);
  }
  // Has to come before withFill, which drops height and width.
  if (src.shape() != dst.shape()) {
    return report(kErrArgument, __func__,
                  "iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d,  "
                  "iInpImgChnl: %d, iOutImgChnl: %d",
                  src.width, dst.width, src.height, dst.height, src.channels, dst.channels);
  }
  if (src.planePitch == dst.planePitch) {
    src = withFill(src);
    dst = withFill(dst);
  }
  if (type == kReluPlain) nn::relu(src, dst);
  if (type == kReluLeaky || type == kReluParametric) nn::leakyRelu(src, slopes, dst);
  if (type == kRelu6) nn::relu6(src, dst);
  return kOk;
}

Result applyFusedActivation(FusedActivation code, const float* slopes, nn::Tensor<float> item,
                            Origin origin, const FusedWording& wording) {
  const auto [layer, lead, plainKinds] = wording;
  switch (code) {
    case kFusedNone:
      return kOk;
    case kFusedRelu:
    case kFusedRelu6: {
      const ReluType type = code == kFusedRelu ? kReluPlain : kRelu6;
      return report(mf_Vyn_Relu_Neon_FL(item, item, type, kNoSlope), origin,
                    "%s mf_Vyn_Relu_Neon_FL(%s) in %s.", lead, plainKinds, layer);
    }
    case kFusedPRelu: {
      // Without slopes the span is empty and its data null, so the kernel returns kErrArgument
      // instead of reading through the pointer.
      const std::span<const float> perChannel(slopes, slopes ? item.channels : 0);
      return report(mf_Vyn_Relu_Neon_FL(item, item, kReluParametric, perChannel), origin,
                    "%s mf_Vyn_Relu_Neon_FL(PReLU) in %s", lead, layer);
    }
  }
  // Reached by any code that no case above handles.
  return report(kErrArgument, origin, "%s Unsupported relu(%d) in %s.", lead,
                static_cast<int>(code), layer);
}

}  // namespace lowlux::vynet
