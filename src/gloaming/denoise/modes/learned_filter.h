// A very small network on each 7 x 7 neighbourhood: a weighted mean of the neighbourhood plus four
// rectified convolutions of it, each with a weight of its own. It runs in fixed point, in Q8.
#pragma once

#include <array>
#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux::gloaming {

//   57 u + 8 row + column   the kernel of unit u, 0 to 3; the places left over are not read
//   228 + u                 the weight of unit u
//   232                     the weight of the mean
inline constexpr std::size_t kLearnedWeightCount = 233;
using LearnedWeightSet = std::array<float, kLearnedWeightCount>;

// The compiled-in sets are numbered from 1.
inline constexpr int kLearnedWeightSets = 3;
LearnedWeightSet learnedWeightSet(int number);

// The outer three rows and columns are copied. `dst` is another plane of the same size. The
// magnitudes in a kernel add up to less than 256, so that its sums are exact; trained ones
// reach 12.
void LearnedDetailFilter(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                         std::span<const float, kLearnedWeightCount> weights);

}  // namespace lowlux::gloaming
