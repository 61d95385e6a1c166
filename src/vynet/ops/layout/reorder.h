// The values of one item in another order. Source and destination do not overlap; if either is null
// or the destination has not the shape of the result, that is kErrArgument.
#pragma once

#include "nn/layout/strided_copy.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

// Axis i of `dst` is axis order[i] of `src`.
Result mf_Vyn_Permute_C_FL(nn::ConstTensor<float> src, nn::AxisOrder order, nn::Tensor<float> dst);
Result mf_Vyn_Permute_C_Qua(nn::ConstTensor<u8> src, nn::AxisOrder order, nn::Tensor<u8> dst);

// The same by the first entries of a layer's order. The axes that they do not name follow in their
// own order, and an invalid order moves nothing. kErrUnsupported if they move the batch.
Result mf_Vyn_Permute_OpEnv_C_FL(nn::ConstTensor<float> src, const PermuteParams& params,
                                 nn::Tensor<float> dst);
Result mf_Vyn_Permute_OpEnv_C_Qua(nn::ConstTensor<u8> src, const PermuteParams& params,
                                  nn::Tensor<u8> dst);

// The first channel of each group, then the second of each, and so on. kErrArgument unless the
// groups divide the channels.
Result mf_Vyn_ChannelShuffle_C_FL(nn::ConstTensor<float> src, int groups, nn::Tensor<float> dst);
Result mf_Vyn_ChannelShuffle_C_Qua(nn::ConstTensor<u8> src, int groups, nn::Tensor<u8> dst);

}  // namespace lowlux::vynet
