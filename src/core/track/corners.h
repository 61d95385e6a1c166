#pragma once

#include <vector>

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

struct Corner {
  int x = 0;
  int y = 0;
  i32 response = 0;  // the smaller eigenvalue of the 3 x 3 structure tensor

  friend constexpr bool operator==(const Corner&, const Corner&) = default;
};

// How corners are spread over a picture.
struct CornerGrid {
  int cols = 5;
  int rows = 4;
  int pointsPerCell = 5;
  int maxPoints = 128;
};

// The strongest corners of each cell, at least 10 pixels from the border. Of two that are closer
// than a quarter of a cell the stronger stays, and so it does when the list is full.
std::vector<Corner> detectCorners(MemoryManager* memory, ConstPlane<i8> gx, ConstPlane<i8> gy,
                                  const CornerGrid& grid);

}  // namespace lowlux
