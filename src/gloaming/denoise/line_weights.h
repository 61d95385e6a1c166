// Smoothing along the calm lines through a pixel. A line weight tells how much the picture varies
// along a line, beside the noise: 0 for a flat line, kFullLineWeight for pure structure. The higher
// it is, the less the line counts (see calmness).
#pragma once

#include <algorithm>
#include <array>

#include "base/geometry.h"
#include "base/plane.h"

namespace lowlux::gloaming {

inline constexpr int kFullLineWeight = 128;

// One step along each line: across, down to the right, down, down to the left.
inline constexpr std::array<Point<int>, 4> kLineSteps{{{1, 0}, {1, 1}, {0, 1}, {-1, 1}}};

// How far apart in memory two samples lie that are `step` apart in the plane.
template <typename T>
std::ptrdiff_t offsetOf(Point<int> step, const Plane<T>& plane) {
  return std::ptrdiff_t{step.y} * plane.pitch + step.x;
}

// For a line of N samples v, `spread` is N x sum(v^2) - sum(v)^2, which is N^2 times their
// variance, and `noise` is N^2 times the variance that counts as half structure.
inline int lineWeight(i32 spread, float noise) {
  const float total = noise + static_cast<float>(spread);
  return static_cast<int>(double{kFullLineWeight} * spread / (total + 0.001) + 0.5);
}

// What a line counts for among others: 1033 when it is flat, 1 when it is all structure.
constexpr int calmness(int weight) {
  const int calm = kFullLineWeight - weight;
  return 1 + ((calm * calm + calm + 8) >> 4);
}

// sum / total, halves up. Exact while the sum stays below 2^24, and unlike the integer division it
// vectorises.
inline int roundedQuotient(i32 sum, i32 total) {
  return static_cast<int>(static_cast<float>(sum + total / 2) / static_cast<float>(total));
}

// Structure keeps the sample; calm takes the smoothed value.
constexpr int blendByStructure(int sample, int smoothed, int structure) {
  const int kept = std::min(structure, kFullLineWeight);
  return (kept * sample + (kFullLineWeight - kept) * smoothed + kFullLineWeight / 2) >> 7;
}

}  // namespace lowlux::gloaming
