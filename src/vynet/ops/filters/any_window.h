// Convolution and deconvolution with any window. They check that the sizes fit.
#pragma once

#include "vynet/ops/filters/borders.h"
#include "vynet/ops/filters/filter_call.h"

namespace lowlux::vynet {

// One group. The pads count only if one of them is positive.
Result mf_Vyn_Conv_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                        const nn::FloatFilters& filters, nn::Window window, BorderType padType,
                        float padValue);

// Depthwise, with a kernel as large as the input. The first writes one value for each channel, back
// to back. The second writes it at the start of each plane, and the bias in the rest.
Result mf_Vyn_FullConv_C_FL(nn::ConstTensor<float> input, float* output, Size kernel,
                            const nn::FloatFilters& filters);
Result mf_Vyn_Conv_Full_Neon_FL(const VynConvArgs* call, Size kernel);

// All groups. The output is the full result without the pads.
Result mf_Vyn_DeConv_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                          const nn::Window& window, int groups, const nn::FloatFilters& filters);
Result mf_Vyn_DeConv_C_Qua(nn::ConstTensor<u8> input, nn::Tensor<u8> output,
                           const nn::Window& window, int groups, const nn::ByteFilters& filters);

}  // namespace lowlux::vynet
