// The convolution and the deconvolution for the common windows, each under a name. A name is called
// like a function, with the record of one group, or of all channels if it is depthwise. It only
// fixes the window for the one loop of nn/weighted/, so the layers' kernels need none of them.
#pragma once

#include "nn/weighted/convolution.h"
#include "nn/weighted/deconvolution.h"
#include "vynet/ops/filters/filter_call.h"

namespace lowlux::vynet {

// One group mixes all channels of a record; depthwise gives each output channel a group of its
// own.
enum Grouping { kOneGroup, kDepthwise };

// A window shape and a grouping, bound into a constant that can be called. Tensors, filters, pads
// and pad value all come with the record, so one constant can serve many layers.
template <typename Filters>
struct ConvVariant {
  // The pads are not part of the shape, because they belong to the layer and join it only at the
  // call.
  nn::KernelShape shape;
  Grouping grouping = kOneGroup;

  void operator()(const FilterCall<Filters>* call) const {
    // Depthwise passes the number of output channels as the number of groups: 32 output channels
    // make 32 groups of one output each. With kOneGroup the count is 1, and each output channel
    // sees all input channels of the record. Cells outside the input read as padValue, which the
    // record supplies because the byte that stands for zero in quantised data need not be 0.
    nn::convolve(call->input, call->filters, shape.window(call->pads),
                 grouping == kDepthwise ? call->output.channels : 1,
                 {Border::kConstant, call->padValue}, call->output);
  }
};

template <typename Filters>
struct DeconvVariant {
  nn::KernelShape shape;

  void operator()(const FilterCall<Filters>* call) const {
    // The group count is fixed at 1, and the weights are read with the output channel ahead of the
    // input channel. Pads crop the result instead of adding cells around the input, so padValue is
    // not used: 4x4 with stride 2 and a pad of 1 on each side turns 14 columns into 13 * 2 + 4 - 2
    // = 28.
    nn::deconvolve(call->input, call->filters, nn::WeightOrder::kOutputFirst,
                   shape.window(call->pads), 1, call->output);
  }
};

using FloatConv = ConvVariant<nn::FloatFilters>;
using ByteConv = ConvVariant<nn::ByteFilters>;
using FloatDeconv = DeconvVariant<nn::FloatFilters>;
using ByteDeconv = DeconvVariant<nn::ByteFilters>;

// {rows, columns, stride, dilation}
inline constexpr FloatConv mf_Vyn_Conv2x2s1_Dw_Neon_FL{{2, 2}, kDepthwise};
// Where stride or dilation is left out, the default of KernelShape applies.
inline constexpr FloatConv mf_Vyn_Conv3x3s1_Dw_Neon_FL{{3, 3}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv3x3s2_Dw_Neon_FL{{3, 3, 2}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv5x5s1_Dw_Neon_FL{{5, 5}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv5x5s2_Dw_Neon_FL{{5, 5, 2}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv7x7s1_Dw_Neon_FL{{7, 7}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv7x7s2_Dw_Neon_FL{{7, 7, 2}, kDepthwise};
inline constexpr FloatConv mf_Vyn_Conv7x6s1_Dw_Neon_FL{{7, 6}, kDepthwise};

// Being inline, each of these constants has one address in the whole program, so a pointer from a
// lookup can be compared with the address of a name.
inline constexpr FloatConv mf_Vyn_Conv1x1s1_Neon_FL{{1, 1}};
inline constexpr FloatConv mf_Vyn_Conv1x1s2_Neon_FL{{1, 1, 2}};
// Rows come first: 1x3 covers three neighbours within a row, 3x1 three within a column.
inline constexpr FloatConv mf_Vyn_Conv1x3s1_Neon_FL{{1, 3}};
inline constexpr FloatConv mf_Vyn_Conv1x5s1_Neon_FL{{1, 5}};
inline constexpr FloatConv mf_Vyn_Conv1x7s1_Neon_FL{{1, 7}};
inline constexpr FloatConv mf_Vyn_Conv3x1s1_Neon_FL{{3, 1}};
inline constexpr FloatConv mf_Vyn_Conv5x1s1_Neon_FL{{5, 1}};
inline constexpr FloatConv mf_Vyn_Conv7x1s1_Neon_FL{{7, 1}};
inline constexpr FloatConv mf_Vyn_Conv2x2s1_Neon_FL{{2, 2}};
inline constexpr FloatConv mf_Vyn_Conv3x3s1_Neon_FL{{3, 3}};
inline constexpr FloatConv mf_Vyn_Conv3x3s2_Neon_FL{{3, 3, 2}};
// The stride has to be written out here to reach the dilation after it. Dilation d spreads three
// weights over 2 * d + 1 cells: 5, 9 and 17 for 2, 4 and 8.
inline constexpr FloatConv mf_Vyn_Conv3x3s1_Dil2_Neon_FL{{3, 3, 1, 2}};
inline constexpr FloatConv mf_Vyn_Conv3x3s1_Dil4_Neon_FL{{3, 3, 1, 4}};
inline constexpr FloatConv mf_Vyn_Conv3x3s1_Dil8_Neon_FL{{3, 3, 1, 8}};
inline constexpr FloatConv mf_Vyn_Conv4x4s4_Neon_FL{{4, 4, 4}};
inline constexpr FloatConv mf_Vyn_Conv5x5s1_Neon_FL{{5, 5}};
inline constexpr FloatConv mf_Vyn_Conv5x5s2_Neon_FL{{5, 5, 2}};
inline constexpr FloatConv mf_Vyn_Conv5x5s3_Neon_FL{{5, 5, 3}};
inline constexpr FloatConv mf_Vyn_Conv7x7s1_Neon_FL{{7, 7}};
inline constexpr FloatConv mf_Vyn_Conv7x7s2_Neon_FL{{7, 7, 2}};
inline constexpr FloatConv mf_Vyn_Conv7x7s3_Neon_FL{{7, 7, 3}};
inline constexpr FloatConv mf_Vyn_Conv9x9s1_Neon_FL{{9, 9}};

inline constexpr ByteConv mf_Vyn_Conv3x3s1_Dw_Neon_Quant{{3, 3}, kDepthwise};
inline constexpr ByteConv mf_Vyn_Conv3x3s2_Dw_Neon_Quant{{3, 3, 2}, kDepthwise};
inline constexpr ByteConv mf_Vyn_Conv7x7s1_Dw_Neon_Quant{{7, 7}, kDepthwise};

// Gemm in the name selects nothing: the call goes through nn::convolve like that of the other byte
// convolutions.
inline constexpr ByteConv mf_Vyn_Conv1x1s1_Gemm_Neon_Quant{{1, 1}};
inline constexpr ByteConv mf_Vyn_Conv1x1s2_Neon_Quant{{1, 1, 2}};
inline constexpr ByteConv mf_Vyn_Conv1x3s1_Neon_Quant{{1, 3}};
inline constexpr ByteConv mf_Vyn_Conv1x5s1_Neon_Quant{{1, 5}};
inline constexpr ByteConv mf_Vyn_Conv1x7s1_Neon_Quant{{1, 7}};
inline constexpr ByteConv mf_Vyn_Conv3x1s1_Neon_Quant{{3, 1}};
inline constexpr ByteConv mf_Vyn_Conv5x1s1_Neon_Quant{{5, 1}};
inline constexpr ByteConv mf_Vyn_Conv7x1s1_Neon_Quant{{7, 1}};
inline constexpr ByteConv mf_Vyn_Conv2x2s1_Neon_Quant{{2, 2}};
inline constexpr ByteConv mf_Vyn_Conv3x3s1_Neon_Quant{{3, 3}};
inline constexpr ByteConv mf_Vyn_Conv3x3s2_Neon_Quant{{3, 3, 2}};
inline constexpr ByteConv mf_Vyn_Conv3x3s1_Dil2_Neon_Quant{{3, 3, 1, 2}};
inline constexpr ByteConv mf_Vyn_Conv3x3s1_Dil4_Neon_Quant{{3, 3, 1, 4}};
inline constexpr ByteConv mf_Vyn_Conv3x3s1_Dil8_Neon_Quant{{3, 3, 1, 8}};
inline constexpr ByteConv mf_Vyn_Conv4x4s4_Neon_Quant{{4, 4, 4}};
inline constexpr ByteConv mf_Vyn_Conv5x5s1_Neon_Quant{{5, 5}};
inline constexpr ByteConv mf_Vyn_Conv5x5s2_Neon_Quant{{5, 5, 2}};
inline constexpr ByteConv mf_Vyn_Conv7x7s1_Neon_Quant{{7, 7}};
inline constexpr ByteConv mf_Vyn_Conv7x7s2_Neon_Quant{{7, 7, 2}};

inline constexpr FloatDeconv mf_Vyn_DeConv2x2s2_Neon_FL{{2, 2, 2}};
inline constexpr FloatDeconv mf_Vyn_DeConv3x3s1_Neon_FL_64{{3, 3, 1}};
// Size 3 is no multiple of stride 2, so along an axis the output cells are fed in turn by one and
// by two input cells. Where size equals stride, as in 2x2s2, each is fed by one.
inline constexpr FloatDeconv mf_Vyn_DeConv3x3s2_Neon_FL{{3, 3, 2}};
inline constexpr FloatDeconv mf_Vyn_DeConv4x4s1_Neon_FL{{4, 4, 1}};
inline constexpr FloatDeconv mf_Vyn_DeConv4x4s2_Neon_FL{{4, 4, 2}};
inline constexpr FloatDeconv mf_Vyn_DeConv4x4s4_Neon_FL{{4, 4, 4}};
inline constexpr FloatDeconv mf_Vyn_DeConv8x8s8_Neon_FL{{8, 8, 8}};

inline constexpr ByteDeconv mf_Vyn_DeConv2x2s2_Neon_Quant{{2, 2, 2}};
inline constexpr ByteDeconv mf_Vyn_DeConv3x3s1_Neon_Quant{{3, 3, 1}};
inline constexpr ByteDeconv mf_Vyn_DeConv3x3s2_Neon_Quant{{3, 3, 2}};
inline constexpr ByteDeconv mf_Vyn_DeConv4x4s1_Neon_Quant{{4, 4, 1}};
inline constexpr ByteDeconv mf_Vyn_DeConv4x4s2_Neon_Quant{{4, 4, 2}};
inline constexpr ByteDeconv mf_Vyn_DeConv4x4s4_Neon_Quant{{4, 4, 4}};

}  // namespace lowlux::vynet
