// The border that a layer puts around the planes of its input, or cuts off its output.
#pragma once

#include "drova/codes.h"
#include "nn/layout/border.h"

namespace lowlux::drova {

inline constexpr u32 DROVA_PAD_CONSTANT = 0;
inline constexpr u32 DROVA_PAD_REPLICATE = 1;

struct PST_DROVAPAD {
  i32 iPadTop = 0;
  i32 iPadBottom = 0;
  i32 iPadLeft = 0;
  i32 iPadRight = 0;
  u32 enPadType = DROVA_PAD_CONSTANT;
  i32 enPadTerm = 0;  // 1: the layer applies the pads
  float fPadValue = 0;

  nn::Pads pads() const { return {iPadTop, iPadLeft, iPadBottom, iPadRight}; }
  nn::Pads appliedPads() const { return enPadTerm == 1 ? pads() : nn::Pads{}; }
  bool isZero() const { return !pads().anyPositive() && !pads().anyNegative(); }
  nn::Outside<float> outside() const {
    return {enPadType == DROVA_PAD_REPLICATE ? Border::kRepeat : Border::kConstant, fPadValue};
  }
};

inline constexpr Result kErrPadNull = 290;
inline constexpr Result kErrPadRecord = 292;

// kErrPadRecord, after a message, for an unknown type or a negative pad.
Result checkPad(const PST_DROVAPAD& pad);

// `dst` is `src` with the pads around it. When all four are 0 nothing is written. The second form
// logs nothing.
Result dvPadFeatureMap(nn::ConstTensor<float> src, const PST_DROVAPAD& pad, nn::Tensor<float> dst);
Result dvMakeBorder3D_neon(nn::ConstTensor<float> src, const PST_DROVAPAD& pad,
                           nn::Tensor<float> dst);

}  // namespace lowlux::drova
