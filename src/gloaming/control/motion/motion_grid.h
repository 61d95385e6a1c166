// Where the points of the reference lie in the other frames.
#pragma once

#include <vector>

#include "base/owned_plane.h"

namespace lowlux::gloaming {

// Pixels from one node to the next in every run, and the most that the merge takes.
inline constexpr int kGridStep = 16;

// Enough nodes for every cell of a frame to have its four corners.
constexpr Size gridSizeFor(Size frame, int step = kGridStep) {
  return {frame.width / step + 2, frame.height / step + 2};
}

// Rounds a position in pixels to Q8. NaN and positions far beyond any frame are held at 16384
// pixels from the origin.
constexpr i32 toQ8(float position) {
  constexpr float kFar = 16384;
  position = position < kFar ? std::max(position, -kFar) : kFar;
  return truncateTo<i32>(position * 256 + 0.5f);
}

// The same point in a plane of half, or a quarter, of the size.
constexpr i32 halvedPosition(i32 position) { return (position + 1) >> 1; }
constexpr i32 quarteredPosition(i32 position) { return (position + 2) >> 2; }

// One coordinate of the four nodes around a cell.
struct CellCorners {
  i32 topLeft;
  i32 topRight;
  i32 bottomLeft;
  i32 bottomRight;
};

inline CellCorners cornersOf(ConstPlane<i32> nodes, int column, int row) {
  return {nodes.at(column, row), nodes.at(column + 1, row), nodes.at(column, row + 1),
          nodes.at(column + 1, row + 1)};
}

// Node (c, r) holds the position in one frame, in Q8, of the reference's pixel (c, r) * step.
struct MotionGrid {
  MotionGrid() = default;
  MotionGrid(MemoryManager* memory, Size nodes) : x(memory, nodes, 0), y(memory, nodes, 0) {}

  OwnedPlane<i32> x;
  OwnedPlane<i32> y;
};

struct MotionGridSet {
  std::vector<MotionGrid> frames;  // the reference's is empty
  int step = kGridStep;            // even; for ghost maps and coverage a multiple of 4
  bool done = false;               // whether an aligner has filled them
};

}  // namespace lowlux::gloaming
