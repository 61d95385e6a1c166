// The activation that many kernels apply to their float output.
#pragma once

#include "nn/tensor.h"
#include "vynet/ops/report.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

// The two in the middle are the same: negative values are multiplied by a slope.
enum ReluType : u32 { kReluPlain, kReluLeaky, kReluParametric, kRelu6 };

// What the types without a slope are given.
inline constexpr float kNoSlope[] = {0};

// There is one slope, or one for each channel. Planes of the same pitch are worked on up to that
// pitch. `dst` may be `src`; an unknown type leaves it as it is.
Result mf_Vyn_Relu_Neon_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst, ReluType type,
                           std::span<const float> slopes);

// How a kernel's messages begin, and what they call the layer.
struct FusedWording {
  const char* layer;
  const char* lead = "Error:";
  const char* plainKinds = "Common ReLU/ReLU6";
};

// Activates one item of an output in place. `slopes` is read for kFusedPRelu only.
Result applyFusedActivation(FusedActivation code, const float* slopes, nn::Tensor<float> item,
                            Origin origin, const FusedWording& wording);

}  // namespace lowlux::vynet
