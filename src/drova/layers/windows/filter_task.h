// What the layers with a window share.
#pragma once

#include "base/plane_ops.h"
#include "base/table.h"
#include "drova/feature_map.h"
#include "drova/padding.h"
#include "nn/weighted/filters.h"

namespace lowlux::drova {

// Some output channels of a layer, with all that they are computed from.
struct FilterTask {
  nn::ConstTensor<float> input;
  nn::FloatFilters filters;
  i64 weightsPerOutput;
  nn::Tensor<float> output;

  FilterTask outputs(Range channels) const {
    return {input, nn::fromChannel(filters, channels.begin, weightsPerOutput), weightsPerOutput,
            output.slice(channels)};
  }

  // One of `groups` runs of channels, which do not see each other.
  FilterTask group(int index, int groups) const {
    const int first = index * (output.channels / groups);
    return {input.group(index, groups), nn::fromChannel(filters, first, weightsPerOutput),
            weightsPerOutput, output.group(index, groups)};
  }
};

inline nn::FloatFilters filtersOf(const PST_DROVAMAT& weights, PST_DROVAVECT bias, i32 iBiasTerm) {
  return {weights.pfMatData, iBiasTerm == 1 ? bias.data() : nullptr};
}

// One value of `bias` for each channel.
inline void dvAddChannelBias_neon(nn::Tensor<float> map, const float* bias) {
  for (int c = 0; c < map.channels; ++c) {
    const auto biased = [addend = bias[c]](float value) { return value + addend; };
    mapSamples(map.plane(c), biased, map.plane(c));
  }
}

// The first of a table's kernels that serves the window; null when none does.
template <typename Kernel, std::size_t kCount>
const Kernel* kernelFor(const Kernel (&table)[kCount], const nn::Window& window) {
  const auto serves = [&](const Kernel& kernel) { return kernel.shape.serves(window); };
  return findRow(table, serves, true);
}

}  // namespace lowlux::drova
