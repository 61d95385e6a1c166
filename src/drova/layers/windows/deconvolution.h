// The transposed convolution: every input value adds a weighted kernel to the output.
#pragma once

#include "drova/layers/framework.h"
#include "drova/layers/windows/filter_task.h"
#include "drova/padding.h"
#include "nn/weighted/deconvolution.h"

namespace lowlux::drova {

struct PST_DROVADECONVPARAM {
  i32 iKernelHgt = 1;
  i32 iKernelWth = 1;
  i32 iStrideHgt = 1;
  i32 iStrideWth = 1;
  i32 iDilationHgt = 1;
  i32 iDilationWth = 1;
  i32 iBiasTerm = 0;  // 1: with stBiasVect
  i32 iGroup = 1;
  i32 iFramework = DROVA_FRAMEWORK_AA;
  PST_DROVAPAD stPad = {};  // what is cut off the full result
  PST_DROVAMAT stKnlMat = {};
  PST_DROVAVECT stBiasVect = {};

  nn::Window window() const {
    return {{iKernelWth, iKernelHgt},
            {iStrideWth, iStrideHgt},
            {iDilationWth, iDilationHgt},
            stPad.appliedPads()};
  }
  nn::WeightOrder order() const {
    return iFramework == DROVA_FRAMEWORK_AA ? nn::WeightOrder::kInputFirst
                                            : nn::WeightOrder::kOutputFirst;
  }
};

inline constexpr Result DROVA_ERR_DECONV_MALLOC = 531;
inline constexpr Result DROVA_ERR_DECONV_PARAM = 532;

// Also: dvDeconv_neon, dvDeconv_c.
Result dvDeconv(const PST_DROVAIMG& in, const PST_DROVADECONVPARAM& param, const PST_DROVAIMG& out,
                Execution how);

// A checked layer, or some of it.
using PST_DROVADECONVTASK = FilterTask;

Result dvDeconvGroup_neon(const PST_DROVADECONVTASK& task, const PST_DROVADECONVPARAM& param,
                          Execution how);

// Into the order [group][output][input][ky][kx], in which the weights of an output lie together.
Result dvDeconvReorderKernel(const float* weights, nn::WeightOrder order,
                             const nn::KernelCounts& counts, float* dst);

// The layer needs nothing of what follows; it is for callers.

// `dst` is `src` without the pads.
// Also: dvCutBorder_neon, dvCutBorder_c, dvCopyPlaneWindow.
Result dvCutBorder(nn::ConstTensor<float> src, const PST_DROVAPAD& pad, nn::Tensor<float> dst);

// z = x * y, where a plane of the last two is a row of the matrix and `x` has a row for each of z.
void dvDeconvGemm_neon(const float* x, nn::ConstTensor<float> y, nn::Tensor<float> z);

// Clears `dst`, then adds plane (c * rows + ky) * columns + kx of `taps` to that tap of the window
// at each of its positions in channel c.
void dvDeconvCol2Im(nn::ConstTensor<float> taps, const nn::Window& window, nn::Tensor<float> dst);

// Writes the full result, from reordered weights.
struct DirectDeconvolution {
  nn::KernelShape shape;
  void operator()(const PST_DROVADECONVTASK& task) const;
};

inline constexpr DirectDeconvolution dvDeconvK2S2_neon{{2, 2, 2}};
inline constexpr DirectDeconvolution dvDeconvK3S1_neon{{3, 3, 1}};
inline constexpr DirectDeconvolution dvDeconvK3S2_neon{{3, 3, 2}};
inline constexpr DirectDeconvolution dvDeconvK4S1_neon{{4, 4, 1}};
inline constexpr DirectDeconvolution dvDeconvK4S2_neon{{4, 4, 2}};
inline constexpr DirectDeconvolution dvDeconvK4S4_neon{{4, 4, 4}};
// For tasks with a group for each channel.
inline constexpr DirectDeconvolution dvDeconvDwK4S2_neon = dvDeconvK4S2_neon;

inline constexpr DirectDeconvolution dvDeconvKernelTable[] = {dvDeconvK2S2_neon, dvDeconvK3S1_neon,
                                                              dvDeconvK3S2_neon, dvDeconvK4S1_neon,
                                                              dvDeconvK4S2_neon, dvDeconvK4S4_neon};

}  // namespace lowlux::drova
