// Cuts a window out of one item: out of all its planes, or out of a semi-planar image, whose chroma
// window starts at the even position at or before the luma's.
#pragma once

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"

namespace lowlux::vynet {

template <typename T>
struct CropJob {
  nn::Tensor<const T> input;
  nn::Tensor<T> output;
  Layout layout;
  CropParams window;
};
using VynCropJob = CropJob<float>;
using VynCropJobQua = CropJob<u8>;

// kErrArgument for another layout, an odd semi-planar window, or one that leaves the input.
Result mf_Vyn_Crop_Neon_FL(const VynCropJob& job);
Result mf_Vyn_Crop_Neon_U8(const VynCropJobQua& job);

}  // namespace lowlux::vynet
