// What the layers with weights for each output channel share.
#pragma once

#include "base/plane_ops.h"
#include "drova/execution.h"
#include "drova/feature_map.h"
#include "nn/weighted/filters.h"

namespace lowlux::drova {

// A layer, or some of its output channels with all that they are computed from.
struct FilterTask {
  nn::ConstTensor<float> input;
  nn::FloatFilters filters;
  i64 weightsPerOutput;
  nn::Tensor<float> output;
  int groups = 1;  // equal runs of channels, which do not see each other

  // Of a single group.
  FilterTask outputs(Range channels) const {
    return {input, nn::fromChannel(filters, channels.begin, weightsPerOutput), weightsPerOutput,
            output.slice(channels)};
  }
  FilterTask group(int index) const {
    const int first = index * (output.channels / groups);
    return {input.group(index, groups), nn::fromChannel(filters, first, weightsPerOutput),
            weightsPerOutput, output.group(index, groups)};
  }

  // Calls compute(task) for all of it at once, or with tasks for a few outputs of a group each.
  template <typename Compute>
  Result run(Execution how, Compute compute) const {
    if (!splits(how)) {
      compute(*this);
      return kOk;
    }
    for (int g = 0; g < groups; ++g) {
      const FilterTask one = group(g);
      const Result result = how.inBlocks(one.output.channels, [&](Range channels) {
        compute(one.outputs(channels));
        return kOk;
      });
      if (result != kOk) return result;
    }
    return kOk;
  }
  // Groups of one output are not worth a task each.
  bool splits(Execution how) const { return how.splits() && output.channels > groups; }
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

}  // namespace lowlux::drova
