// The steps of the directional detail stage, each for one of its eight directions. Planes hold u8
// or u16 samples; the others are signed. "Rounded" is half away from zero.
#pragma once

#include <array>

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// Steps from a pixel to five samples.
using FiveSteps = std::array<Point<int>, 5>;

// Five samples through a pixel: itself, and these two steps to either side.
struct FiveTaps {
  Point<int> near;
  Point<int> far;

  constexpr operator FiveSteps() const { return {far * -1, near * -1, {}, near, far}; }
};

struct TapWeights {
  std::array<i16, 5> weights;
  int divisor;  // the sum moves 8 away from zero first, so 16 rounds
};

// Leaves a frame of 2 unwritten, which is as far as the taps may reach.
template <typename T>
void DirectionalTapFilter(ConstPlane<T> src, const FiveSteps& taps, const TapWeights& weights,
                          Plane<i16> dst);

// The line weight of `src` and the rounded mean of `derivative` along `line`. A frame of 2 repeats
// its inner neighbours; the planes are at least 5 x 5.
template <typename T>
void LineStatsThreaded(ConstPlane<T> src, ConstPlane<i16> derivative, FiveTaps line,
                       LinePlanes out);

// Averages the two points twice `line.far` away, by their calmness. A frame of 4 repeats its inner
// neighbours; the planes are at least 9 x 9.
void LineSmoothThreaded(LinePlanes stats, FiveTaps line, LinePlanes out);

// The sums of a mean of planes, each sample by the calmness of its line. For up to 31 planes.
struct DirectionSums {
  DirectionSums(MemoryManager* memory, Size size)
      : weighted(memory, size, 0), total(memory, size, 0) {}

  void add(ConstPlane<i16> weights, ConstPlane<i16> plane);

  OwnedPlane<i32> weighted;
  OwnedPlane<i16> total;
};

// That mean, rounded.
void DirectionFuseThreaded(const DirectionSums& sums, Plane<i16> dst);

}  // namespace lowlux::gloaming
