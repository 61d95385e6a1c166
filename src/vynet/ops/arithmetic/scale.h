#pragma once

#include "nn/tensor.h"

namespace lowlux::vynet {

// src * scale + bias with one rounding, with a scale and a bias for each channel.
void mf_Vyn_ScaleBias_Neon_FL(nn::ConstTensor<float> src, const float* biases, const float* scales,
                              nn::Tensor<float> dst);

}  // namespace lowlux::vynet
