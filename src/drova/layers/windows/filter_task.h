// What the convolution and the deconvolution share.
#pragma once

#include "drova/feature_map.h"
#include "nn/weighted/filters.h"

namespace lowlux::drova {

// Some output channels of a layer, with all that they are computed from.
struct FilterTask {
  nn::ConstTensor<float> input;
  nn::FloatFilters filters;
  i64 weightsPerOutput;
  nn::Tensor<float> output;

  FilterTask outputs(Range channels) const {
    return {input,
            {filters.weights + channels.begin * weightsPerOutput,
             filters.bias ? filters.bias + channels.begin : nullptr},
            weightsPerOutput,
            output.slice(channels)};
  }

  // One of `groups` runs of channels, which do not see each other.
  FilterTask group(int index, int groups) const {
    const auto share = [=](int channels) {
      return Range{index * (channels / groups), (index + 1) * (channels / groups)};
    };
    FilterTask task = outputs(share(output.channels));
    task.input = input.slice(share(input.channels));
    return task;
  }
};

inline nn::FloatFilters filtersOf(const PST_DROVAMAT& weights, PST_DROVAVECT bias, i32 iBiasTerm) {
  return {weights.pfMatData, iBiasTerm == 1 ? bias.data() : nullptr};
}

// The shape for which a kernel is specialised. Strides and dilations are equal both ways.
struct KernelShape {
  int rows;
  int columns;
  int stride = 1;
  int dilation = 1;

  constexpr nn::Window window(nn::Pads pads = {}) const {
    return {{columns, rows}, {stride, stride}, {dilation, dilation}, pads};
  }
  constexpr bool serves(const nn::Window& other) const {
    const nn::Window own = window();
    return own.kernel == other.kernel && own.stride == other.stride &&
           own.dilation == other.dilation;
  }
};

// The first of a table's kernels that serves the window; null when none does.
template <typename Kernel, std::size_t kCount>
const Kernel* kernelFor(const Kernel (&table)[kCount], const nn::Window& window) {
  const Kernel* found = std::ranges::find_if(
      table, [&](const Kernel& kernel) { return kernel.shape.serves(window); });
  return found == std::end(table) ? nullptr : found;
}

}  // namespace lowlux::drova
