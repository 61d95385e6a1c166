// What the kernels with weights have in common: the record of a call, and a layer's weights.
#pragma once

#include "nn/weighted/filters.h"
#include "vynet/ops/report.h"
#include "vynet/runtime/layer.h"

namespace lowlux::vynet {

// One item of a batch, or one group of it.
template <typename Filters>
struct FilterCall {
  using Value = typename Filters::Value;

  nn::ConstTensor<Value> input;
  nn::Tensor<Value> output;
  Filters filters;
  // A convolution imagines them around its input, filled with the value. A deconvolution leaves
  // them out of its output.
  nn::Pads pads = {};
  Value padValue = 0;

  bool splitsInto(int groups) const {
    return groups > 0 && input.channels % groups == 0 && output.channels % groups == 0;
  }
  bool isDepthwise(int groups) const {
    return groups == input.channels && groups == output.channels;
  }

  FilterCall group(int g, int groups, Size kernel) const {
    const int inputs = input.channels / groups;
    const int outputs = output.channels / groups;
    FilterCall call = *this;
    call.input = input.slice({g * inputs, (g + 1) * inputs});
    call.output = output.slice({g * outputs, (g + 1) * outputs});
    call.filters.weights += kernel.area() * g * outputs * inputs;
    if (filters.bias) call.filters.bias += g * outputs;
    return call;
  }
};
using VynConvArgs = FilterCall<nn::FloatFilters>;
using VynConvArgsU8 = FilterCall<nn::ByteFilters>;
using VynDeconvArgs = VynConvArgs;
using VynDeconvArgsU8 = VynConvArgsU8;

// The window that a named variant is made for.
struct VariantShape {
  HeightWidth kernel;
  int stride = 1;
  int dilation = 1;

  constexpr nn::Window window(const nn::Pads& pads) const {
    return {kernel.size(), {stride, stride}, {dilation, dilation}, pads};
  }
  constexpr bool fits(const nn::Window& other) const {
    return other.kernel == kernel.size() && other.stride == Size{stride, stride} &&
           other.dilation == Size{dilation, dilation};
  }
};

// Kernel, stride and dilation are all at least 1.
constexpr bool isWellFormed(const nn::Window& window) {
  return std::min({window.kernel.width, window.kernel.height, window.stride.width,
                   window.stride.height, window.dilation.width, window.dilation.height}) >= 1;
}

// The weights that a convolution or a deconvolution reads; N is also the number of its biases.
inline Dimensions weightDimsOf(const Layer& layer, const FilterParams& params) {
  return {layer.output().dims.c, layer.input().dims.c / std::max(params.groups, 1),
          params.kernel.height, params.kernel.width};
}

// Weights or biases of which the layer has too few are null.
inline nn::FloatFilters floatFiltersOf(const Layer& layer, const Dimensions& dims, i32 biasFlag) {
  return {layer.blobData<float>(0, volumeOf(dims)),
          biasFlag == 1 ? layer.blobData<float>(layer.biasIndex(), dims.n) : nullptr};
}

// Likewise. The layer has a blob. The low six bits of the shift count.
inline nn::ByteFilters byteFiltersOf(const Layer& layer, const Dimensions& dims, i32 biasFlag,
                                     i32 multiplier, u32 shift) {
  return {.weights = layer.blobData<u8>(0, volumeOf(dims)),
          .bias = biasFlag == 1 ? layer.blobData<i32>(layer.biasIndex(), dims.n) : nullptr,
          .inputZero = static_cast<u8>(layer.input().zeroPoint),
          .weightZero = static_cast<u8>(layer.blob(0).zeroPoint),
          .outputZero = static_cast<u8>(layer.output().zeroPoint),
          .scale = {multiplier, static_cast<int>(shift % 64)}};
}

template <typename Filters>
Result checkFilters(const Filters& filters, i32 biasFlag, Origin origin) {
  return filters.weights && (filters.bias || biasFlag != 1) ? kOk : reportShortBlob(origin);
}

}  // namespace lowlux::vynet
