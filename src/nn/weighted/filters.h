// The weights of a layer, and the arithmetic they are applied in.
#pragma once

#include <cmath>

#include "nn/values/requantise.h"

namespace lowlux::nn {

// Every sum starts at the bias, and each product is rounded before it is added.
struct FloatFilters {
  using Value = float;
  using Sum = float;

  const float* weights = nullptr;
  const float* bias = nullptr;  // one for each output channel, or none

  Sum start(int channel) const { return bias ? bias[channel] : 0; }
  Sum input(Value value) const { return value; }
  Sum weight(i64 index) const { return weights[index]; }
  Sum add(Sum sum, Sum weight, Sum input) const { return sum + weight * input; }
  Value output(Sum sum) const { return sum; }
};

// For inputs and weights that are whole numbers, and so small that floats hold every sum exactly. A
// product may then be fused with its addition, which changes no result. Arm saves a third of the
// loop's instructions by it; x86-64 gains nothing, and old ones would call a function for each.
struct WholeFloatFilters : FloatFilters {
  Sum add(Sum sum, Sum weight, Sum input) const {
#ifdef __aarch64__
    return std::fma(weight, input, sum);
#else
    return sum + weight * input;
#endif
  }
};

// Inputs and weights count from their zero points. The sums are exact.
struct ByteFilters {
  using Value = u8;
  using Sum = i64;

  const u8* weights = nullptr;
  const i32* bias = nullptr;  // one for each output channel, or none
  u8 inputZero = 0;
  u8 weightZero = 0;
  u8 outputZero = 0;
  FixedScale scale = {};

  Sum start(int channel) const { return bias ? bias[channel] : 0; }
  Sum input(Value value) const { return value - inputZero; }
  Sum weight(i64 index) const { return weights[index] - weightZero; }
  Sum add(Sum sum, Sum weight, Sum input) const { return sum + weight * input; }
  Value output(Sum sum) const { return requantise(sum, scale, outputZero); }
};

// The filters of the output channels from `first` on.
template <typename Filters>
Filters fromChannel(Filters filters, int first, i64 weightsPerChannel) {
  filters.weights += first * weightsPerChannel;
  if (filters.bias) filters.bias += first;
  return filters;
}

}  // namespace lowlux::nn
