// Smooths a plane along those of four lines through each pixel on which a guide varies least.
#pragma once

#include <array>

#include "gloaming/denoise/line_weights.h"
#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// A line reaches that far to either side. Each of the two passes leaves such a frame unwritten.
inline constexpr int kLineRadius = 4;

using FourLines = std::array<LinePlanes, kLineSteps.size()>;

// For each of kLineSteps, the guide's line weight and the mean of the values. Values and guide stay
// within +-3640. With a noise variance of NaN every line is flat.
// Also: DirectionalStats8Bands, LevelStats8Bands and so on for each pair of types.
template <typename Value, typename Guide>
void DirectionalStatsBands(ConstPlane<Value> values, ConstPlane<Guide> guide, float noiseVariance,
                           const FourLines& lines);

// Averages the centres and ends of the lines whose weight is within 64 of the lowest, each by its
// calmness.
void DirectionalCombineBands(const FourLines& lines, LinePlanes out);

// Both passes. Only what lies 2 x kLineRadius inside the planes is free of the frame's influence.
template <typename Value, typename Guide>
void DirectionalFilter(MemoryManager* memory, ConstPlane<Value> values, ConstPlane<Guide> guide,
                       float noiseVariance, LinePlanes out) {
  std::array<OwnedLinePlanes, kLineSteps.size()> owned;
  for (OwnedLinePlanes& line : owned) line = {memory, values.size()};
  const FourLines lines{owned[0], owned[1], owned[2], owned[3]};
  DirectionalStatsBands<Value, Guide>(values, guide, noiseVariance, lines);
  DirectionalCombineBands(lines, out);
}

inline constexpr auto& DirectionalFilter8 = DirectionalFilter<i16, u8>;
inline constexpr auto& DirectionalFilter10 = DirectionalFilter<i16, u16>;
inline constexpr auto& LevelDirectionalFilter8 = DirectionalFilter<u8, u8>;
inline constexpr auto& LevelDirectionalFilter10 = DirectionalFilter<u8, u16>;

}  // namespace lowlux::gloaming
