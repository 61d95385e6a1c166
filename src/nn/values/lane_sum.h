#pragma once

#include <array>
#include <functional>
#include <numeric>
#include <span>

#include "base/numbers.h"

namespace lowlux::nn {

// The sum of term(value) in a fixed order that vectorises: in four lanes over the whole blocks,
// then ((0 + 1) + 2) + 3, and the rest one by one. `block` is a multiple of 4.
template <typename Term = std::identity>
float sumInFourLanes(std::span<const float> values, std::size_t block = 8, Term term = {}) {
  const std::size_t inBlocks = roundDown(values.size(), block);
  std::array<float, 4> lanes{};
  for (std::size_t i = 0; i < inBlocks; ++i) lanes[i % 4] += term(values[i]);
  float sum = std::accumulate(lanes.begin(), lanes.end(), 0.0f);
  for (const float value : values.subspan(inBlocks)) sum += term(value);
  return sum;
}

}  // namespace lowlux::nn
