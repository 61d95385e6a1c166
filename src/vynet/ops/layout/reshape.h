#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"

namespace lowlux::vynet {

// One item in another shape. kErrArgument if the two are null, the same, or of different counts.
Result mf_Vyn_Reshape_C_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst);
Result mf_Vyn_Reshape_C_Qua(nn::ConstTensor<u8> src, nn::Tensor<u8> dst);

// Each value into a channel of its own. kErrArgument if the two are null, or `dst` has another
// shape.
Result mf_Vyn_Flatten_C_FL(nn::ConstTensor<float> src, nn::Tensor<float> dst);
Result mf_Vyn_Flatten_C_Qua(nn::ConstTensor<u8> src, nn::Tensor<u8> dst);

}  // namespace lowlux::vynet
