// Copies of planes with a border, and without it. The kernels need neither: their windows know
// where the planes end.
#pragma once

#include "nn/layout/border.h"
#include "vynet/ops/report.h"

namespace lowlux::vynet {

enum BorderType : u32 { kBorderConstant, kBorderReplicate };

// What mf_Vyn_MakeBorder3D_neon_qua answers to different channel counts.
inline constexpr Result kErrChannels = -1;

template <typename T>
nn::Outside<T> outsideOf(BorderType type, T value) {
  return {type == kBorderReplicate ? Border::kRepeat : Border::kConstant, value};
}

// The planes of the output have no gaps between their rows.
struct VynMakeBorderArgs {
  nn::ConstTensor<float> input;
  BorderType padType = kBorderConstant;
  nn::Pads pads = {};
  float padValue = 0;
  int outputPlaneSize = 0;
  float* output = nullptr;
};

// The bottom and right pads are what the output has left; none is negative.
struct VynMakeBorderArgsU8 {
  nn::ConstTensor<u8> input;
  nn::Tensor<u8> output;
  int padTop = 0;
  int padLeft = 0;
  u8 padValue = 0;
  BorderType padType = kBorderConstant;
};

template <typename T>
struct CutBorderArgs {
  nn::ConstTensor<T> input;
  nn::Tensor<T> output;
  nn::Pads pads = {};
};
using VynCutBorderArgs = CutBorderArgs<float>;
using VynCutBorderArgsU8 = CutBorderArgs<u8>;

// The planes of `output` lie their size apart, rounded up to 4.
Result mf_Vyn_MakeBorder3D_C_FL(nn::ConstTensor<float> input, float* output, const nn::Pads& pads,
                                BorderType padType, float padValue);
// These two write nothing when there are no pads; the second also for an unknown type.
Result mf_Vyn_MakeBorder3D_Neon_FL(const VynMakeBorderArgs* args);
Result mf_Vyn_MakeBorder3D_neon_qua(const VynMakeBorderArgsU8* args);

// kErrArgument unless the output is the input without the pads. Only the first says why.
Result mf_Vyn_CutBorder3D_Neon_FL(const VynCutBorderArgs* args);
Result mf_Vyn_CutBorder3D_Neon_Quant(const VynCutBorderArgsU8* args);
Result mf_Vyn_CutBorder3D_C_FL(nn::ConstTensor<float> input, nn::Tensor<float> output,
                               const nn::Pads& pads);
Result mf_Vyn_CutBorder3D_C_Qua(nn::ConstTensor<u8> input, nn::Tensor<u8> output,
                                const nn::Pads& pads);

// The checks of mf_Vyn_MakeBorder3D_C_FL, with its messages.
Result checkBorder(const nn::Pads& pads, BorderType padType);

}  // namespace lowlux::vynet
