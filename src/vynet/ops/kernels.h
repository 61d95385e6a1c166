// The forward slots of all kernel classes; kernel_factory.cc has a row for each.
//
// When one is called, the shapes are inferred, the op has the inputs, outputs and blobs that its
// row asks for, all its tensors have their places, no dimension is negative, and C, H and W of
// every input are at least 1 (but the Output kernel may be handed nothing). That tensors and blobs
// fit each other is the kernel's to check, where it fetches them. It does so on every pass: the
// blobs may have changed unnoticed, and the layers before one that fails are to run all the same.
// What a kernel throws means that memory has run out.
#pragma once

#include "vynet/ops/report.h"
#include "vynet/runtime/layer.h"

namespace lowlux::vynet {

// Between the caller's buffers and the net.
Result Input_OpEnv_Neon(const Layer& layer);
Result Output_OpEnv_Neon(const Layer& layer);
Result mf_Vyn_NV21ToRGB_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_YV12ToRGB_OpEnv_Forward(const Layer& layer);

// Windows and weights.
Result mf_Vyn_Conv_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_DeConv_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_InnerProduct_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Pooling_OpEnv_Forward(const Layer& layer);

// Activations.
Result mf_Vyn_ReLU_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ReLU6_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_PReLU_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_HardSwish_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Sigmoid_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_TanH_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Clamp_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_EqualSelect_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_MaxMask_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ChannelMaxNorm_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Softmax_OpEnv_Forward(const Layer& layer);

// Sums, products and normalisations.
Result mf_Vyn_Eltwise_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Axpy_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Scale_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Reduction_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_InstanceNorm_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_NormalizeNN_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Mean_Normal_OpEnv_Forward(const Layer& layer);

// Resampling.
Result mf_Vyn_UpSample_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ResizeBilinear_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ResizeNearestNeighbor_OpEnv_Forward(const Layer& layer);
Result Crop_Rotate_Resize_Neon_forward(const Layer& layer);

// The same values in other places.
Result mf_Vyn_Copy_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Reshape_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Flatten_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Permute_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Transpose_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Depth2Space_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ChannelShuffle_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_ShuffleChannelConcat_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Concat_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Slice_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_Crop_OpEnv_Forward(const Layer& layer);

// Boxes.
Result mf_Vyn_PriorBox_OpEnv_Forward(const Layer& layer);
Result mf_Vyn_DetectionOutput_OpEnv_Forward(const Layer& layer);

}  // namespace lowlux::vynet
