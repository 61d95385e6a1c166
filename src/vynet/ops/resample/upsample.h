// Enlarges one item of a batch by repeating its values. They are multiplied by one scale, or by one
// for each channel.
#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"

namespace lowlux::vynet {

// kErrArgument for an output of another shape or another number of scales.
Result mf_Vyn_UpSample_C_FL(nn::ConstTensor<float> src, Size factor, std::span<const float> scales,
                            nn::Tensor<float> dst);
// The same for a factor of 2 x 2 only, with kErrBuffer.
Result mf_Vyn_UpSample2x2_Neon_FL(nn::ConstTensor<float> src, Size factor,
                                  std::span<const float> scales, nn::Tensor<float> dst);

}  // namespace lowlux::vynet
