#pragma once

#include "drova/layers/windows/filter_task.h"
#include "drova/padding.h"

namespace lowlux::drova {

struct PST_DROVACONVPARAM {
  i32 iKnlH = 1;
  i32 iKnlW = 1;
  i32 iStride_h = 1;
  i32 iStride_w = 1;
  i32 iDilation_h = 1;
  i32 iDilation_w = 1;
  i32 iBiasTerm = 0;    // 1: with stBias
  i32 iGlobalConv = 0;  // 1: the layer is a dvConvGlobal
  i32 iGroupNum = 1;
  PST_DROVAPAD stConvPad = {};
  PST_DROVAMAT stKnlMat = {};  // [output][input of its group][ky][kx]
  PST_DROVAVECT stBias = {};

  nn::Window window() const {
    return {{iKnlW, iKnlH}, {iStride_w, iStride_h}, {iDilation_w, iDilation_h}, stConvPad.pads()};
  }
  // The size of the output. A stride of 0 gives a side of 1.
  Size outputSize(Size input) const;
};

inline constexpr Result kErrConvNull = 2;
inline constexpr Result kErrConvMemory = 3;
inline constexpr Result kErrConvParam = 4;
inline constexpr Result kErrConvGlobalSize = 100;
inline constexpr Result kErrIm2ColNull = 514;

// The layer.
// Also: dvConvGroups_neon, dvConvGroups_c.
Result dvConvGroups(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                    const PST_DROVAIMG& out, Execution how);
Result crvParamCheck(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                     const PST_DROVAIMG& out);

// Each plane times a kernel of its own size, into one value: of a vector, or of a plane of its own.
// Also: dvConvGlobal_neon, dvConvGlobal_c.
Result dvConvGlobal(const PST_DROVAIMG& in, const PST_DROVACONVPARAM& param,
                    const PST_DROVAIMG& out);

// A checked layer, or some of it.
using PST_DROVACONVTASK = FilterTask;

// Runs a task. There is nothing to select: these names are one function, which serves any window.
Result dvConvSelectKernel(const PST_DROVACONVTASK& task, const PST_DROVACONVPARAM& param,
                          Execution how);
inline constexpr auto& dvConvDirect_neon = dvConvSelectKernel;
inline constexpr auto& dvConvTasks_neon = dvConvSelectKernel;
inline constexpr auto& dvConvGeneral_neon = dvConvSelectKernel;
inline constexpr auto& dvConvScalar_c = dvConvSelectKernel;

// The layer needs nothing of what follows; it is for callers.

// Plane (c * iKnlH + ky) * iKnlW + kx of `columns` is what that tap sees of channel c at each
// position of the output.
// Also: dvIm2Col_neon, dvIm2ColAnyStride_c.
Result dvIm2Col(nn::ConstTensor<float> in, const PST_DROVACONVPARAM& param,
                nn::Tensor<float> columns);

// The convolution with a window of this shape.
struct DirectConvolution {
  nn::KernelShape shape;
  void operator()(const PST_DROVACONVTASK& task, const PST_DROVAPAD& pad = {}) const;
};

// clang-format off
inline constexpr DirectConvolution
    dvConv1x1S1_neon{{1, 1}},         dvConv2x2S1_neon{{2, 2}},         dvConv3x3S1_neon{{3, 3}},
    dvConv3x3S1D2_neon{{3, 3, 1, 2}}, dvConv3x3S1D4_neon{{3, 3, 1, 4}}, dvConv3x3S1D8_neon{{3, 3, 1, 8}},
    dvConv3x3S2_neon{{3, 3, 2}},      dvConv4x4S4_neon{{4, 4, 4}},      dvConv5x5S1_neon{{5, 5}},
    dvConv5x5S2_neon{{5, 5, 2}},      dvConv7x7S1_neon{{7, 7}},         dvConv7x7S2_neon{{7, 7, 2}},
    dvConv1x3S1_neon{{1, 3}},         dvConv1x5S1_neon{{1, 5}},         dvConv1x7S1_neon{{1, 7}},
    dvConv3x1S1_neon{{3, 1}},         dvConv5x1S1_neon{{5, 1}},         dvConv7x1S1_neon{{7, 1}};
// clang-format on

inline constexpr DirectConvolution dvConvKernelTable[] = {
    dvConv1x1S1_neon,   dvConv2x2S1_neon, dvConv3x3S1_neon, dvConv3x3S1D2_neon, dvConv3x3S1D4_neon,
    dvConv3x3S1D8_neon, dvConv3x3S2_neon, dvConv4x4S4_neon, dvConv5x5S1_neon,   dvConv5x5S2_neon,
    dvConv7x7S1_neon,   dvConv7x7S2_neon, dvConv1x3S1_neon, dvConv1x5S1_neon,   dvConv1x7S1_neon,
    dvConv3x1S1_neon,   dvConv5x1S1_neon, dvConv7x1S1_neon};

}  // namespace lowlux::drova
