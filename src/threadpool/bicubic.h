// Bicubic resampling of 8-bit planes in fixed point: Keys' kernel with a = -0.5, ten bits of weight
// in each direction and one rounding at the end.
#pragma once

#include <array>

#include "base/owned_plane.h"
#include "threadpool/four_row_window.h"

namespace lowlux {

// Positions between two samples are told apart in this many steps; it is also the weight 1.
inline constexpr int kCubicPhases = 1024;

inline constexpr int kCubicTaps = 4;
using CubicWeights = std::array<i16, kCubicTaps>;

// The weights of the samples i - 1 .. i + 2 for the position i + phase / 1024, phase 0 .. 1024.
// They sum to 1024 .. 1027, so a flat plane may come out a level brighter.
// Also: ImgBicubicWeightTable.
CubicWeights ResizeCubicWeights(int phase);

struct CubicPosition {
  int index;
  int phase;
};

// Where step `i` of `steps` falls on a stretch of the source.
CubicPosition cubicPositionOf(int i, int steps, Range stretch);

// A sample from the sums along four rows.
inline u8 weighCubicRows(CubicWeights w, i32 a, i32 b, i32 c, i32 d) {
  constexpr int kWeightBits = 20;  // of both directions together
  const i32 sum = a * w[0] + b * w[1] + c * w[2] + d * w[3];
  return clampTo<u8>((sum + (1 << (kWeightBits - 1))) >> kWeightBits);
}

// Scales a rectangle of a plane to the size of another plane. The top left corners coincide (there
// is no half-sample offset). Samples around the rectangle are used; only the plane's edges repeat.
class BicubicScaler {
 public:
  using Window = FourRowWindow<i32>;

  // `span` is a non-empty rectangle of `src`. Throws std::bad_alloc.
  BicubicScaler(MemoryManager* memory, ConstPlane<u8> src, const Rect& span, Plane<u8> dst);

  // Scratch for one call of scaleRows. Throws std::bad_alloc.
  Window newWindow(MemoryManager* memory) const { return {memory, src_, dst_.width}; }

  // Writes those rows of the destination. Calls may run side by side.
  void scaleRows(Range rows, Window& window) const;

 private:
  void filterRow(const u8* samples, i32* out) const;

  ConstPlane<u8> src_;
  Rect span_;
  Plane<u8> dst_;
  Buffer<i32> columns_;      // for each destination column, the source column at or left of it
  OwnedPlane<i16> weights_;  // one row for each tap
};

}  // namespace lowlux
