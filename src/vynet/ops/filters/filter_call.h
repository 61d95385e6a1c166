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
    const int first = g * (output.channels / groups);
    const i64 weightsPerOutput = kernel.area() * (input.channels / groups);
    return {input.group(g, groups), output.group(g, groups),
            nn::fromChannel(filters, first, weightsPerOutput), pads, padValue};
  }
};
using VynConvArgs = FilterCall<nn::FloatFilters>;
using VynConvArgsU8 = FilterCall<nn::ByteFilters>;
using VynDeconvArgs = VynConvArgs;
using VynDeconvArgsU8 = VynConvArgsU8;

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

// Likewise. The layer has a blob.
inline nn::ByteFilters byteFiltersOf(const Layer& layer, const Dimensions& dims, i32 biasFlag,
                                     i32 multiplier, u32 shift) {
  return {.weights = layer.blobData<u8>(0, volumeOf(dims)),
          .bias = biasFlag == 1 ? layer.blobData<i32>(layer.biasIndex(), dims.n) : nullptr,
          .inputZero = static_cast<u8>(layer.input().zeroPoint),
          .weightZero = static_cast<u8>(layer.blob(0).zeroPoint),
          .outputZero = static_cast<u8>(layer.output().zeroPoint),
          .scale = fixedScaleOf(multiplier, shift)};
}

template <typename Filters>
Result checkFilters(const Filters& filters, i32 biasFlag, Origin origin) {
  return filters.weights && (filters.bias || biasFlag != 1) ? kOk : reportShortBlob(origin);
}

}  // namespace lowlux::vynet
