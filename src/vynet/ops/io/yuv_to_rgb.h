// One 4:2:0 image, as the Input kernel leaves it in a tensor, becomes three planes. An odd last row
// or column shares the chroma of the one before it. kErrUnsupported for another layout or colour
// order, or if the sizes do not fit.
#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

// NV21 or NV12, with the chroma in a second channel or in the rows below the luma. Floats are
// neither rounded nor clamped.
Result mf_Vyn_NV21ToRGB_Neon_FL_Inferface(nn::ConstTensor<u8> src, Layout layout, ColorOrder order,
                                          nn::Tensor<float> dst);
Result mf_Vyn_NV21ToRGB_Neon_Quant_Inferface(nn::ConstTensor<u8> src, Layout layout,
                                             ColorOrder order, nn::Tensor<u8> dst);

// YV12, with V and U in the two halves of a second channel.
Result mf_Vyn_YV21ToRGB_Neon_Quant_Inferface(nn::ConstTensor<u8> src, Layout layout,
                                             ColorOrder order, nn::Tensor<u8> dst);

}  // namespace lowlux::vynet
