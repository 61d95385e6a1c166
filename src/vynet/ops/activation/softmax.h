// Probabilities along one axis of one item. kErrArgument if the two sides differ in shape.
#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/image_format.h"

namespace lowlux::vynet {

// The axis is kAxisC, kAxisH or kAxisW; any other is kErrUnsupported.
Result mf_Vyn_Softmax_Neon_Outplace_Img_FL(nn::ConstTensor<float> src, i32 axis,
                                           nn::Tensor<float> dst);
Result mf_Vyn_Softmax_Neon_Inplace_Img_FL(nn::Tensor<float> values, i32 axis);

struct SoftmaxQuantisation {
  std::span<const u16, 256> exponents;  // the weight of a byte so far below the maximum
  float outputScale = 1;
  u8 outputZero = 0;
};

// `dst` may be `src`.
Result mf_Vyn_Softmax_Chl_Neon_Quant(nn::ConstTensor<u8> src,
                                     const SoftmaxQuantisation& quantisation, nn::Tensor<u8> dst);
Result mf_Vyn_Softmax_Height_Neon_Quant(nn::ConstTensor<u8> src,
                                        const SoftmaxQuantisation& quantisation,
                                        nn::Tensor<u8> dst);
Result mf_Vyn_Softmax_Width_Neon_Quant(nn::ConstTensor<u8> src,
                                       const SoftmaxQuantisation& quantisation, nn::Tensor<u8> dst);

}  // namespace lowlux::vynet
