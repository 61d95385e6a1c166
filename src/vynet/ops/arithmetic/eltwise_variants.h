// Products, sums and maxima of tensors, for one item of a batch. Unless a variant says otherwise it
// needs two or more inputs of the output's shape, and returns kErrArgument without them.
#pragma once

#include <vector>

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"

namespace lowlux::vynet {

// One value for each channel.
constexpr bool isSingle(nn::Shape shape) { return shape.size() == Size{1, 1}; }

struct EltwiseJob {
  std::vector<nn::Tensor<const float>> inputs = {};
  nn::Tensor<float> output = {};
  std::span<const float> coefficients = {};  // of a sum: none, or one for each input
  const float* addends = nullptr;            // one for each channel
  const float* factors = nullptr;
};

Result mf_Vyn_EltwiseSum_Neon_FL(const EltwiseJob& job);
Result mf_Vyn_EltwiseMUL_Neon_FL(const EltwiseJob& job);
Result mf_Vyn_EltwiseMAX_Neon_FL(const EltwiseJob& job);
// An input of 1 x 1 multiplies whole planes.
Result mf_Vyn_EltwiseMUL_Inp1x1_Neon_FL(const EltwiseJob& job);
// The first input with the addends or the factors.
Result mf_Vyn_EltwiseSumChl_Neon_FL(const EltwiseJob& job);
Result mf_Vyn_EltwiseMULChl_Neon_FL(const EltwiseJob& job);

struct EltwiseJobU8 {
  struct Input {
    nn::Tensor<const u8> bytes;
    i32 zeroPoint;
    float factor;  // its multiplier / 2^shift; a product uses only the first input's
  };

  std::vector<Input> inputs = {};
  nn::Tensor<u8> output = {};
  i32 zeroPoint = 0;
};

Result mf_Vyn_EltwiseSum_Neon_Quant(const EltwiseJobU8& job);
Result mf_Vyn_EltwiseMUL_Neon_Quant(const EltwiseJobU8& job);
Result mf_Vyn_EltwiseMUL_Inp1x1_Neon_Quant(const EltwiseJobU8& job);

}  // namespace lowlux::vynet
