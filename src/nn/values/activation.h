// Functions of single values. `dst` has the shape of `src` and may be the same tensor.
#pragma once

#include "nn/tensor.h"
#include "nn/values/exponential.h"

namespace lowlux::nn {

// Negative values become 0.
void relu(ConstTensor<float> src, Tensor<float> dst);
// Clamps to 0 .. 6.
void relu6(ConstTensor<float> src, Tensor<float> dst);
// Negative values are multiplied by their channel's slope, or by the only one.
void leakyRelu(ConstTensor<float> src, std::span<const float> slopes, Tensor<float> dst);

// 1 / (1 + e^-x). Each plane is one run, without gaps between its rows.
void sigmoid(ConstTensor<float> src, Exponential exponential, Tensor<float> dst);

}  // namespace lowlux::nn
