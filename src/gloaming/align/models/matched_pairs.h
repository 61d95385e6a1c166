#pragma once

#include <span>
#include <vector>

#include "base/geometry.h"
#include "gloaming/align/types/cow_array.h"

namespace lowlux::gloaming::align {

// A point of the reference, and where it was found in a frame.
struct MatchedPair {
  Point<float> source;
  Point<float> target;
};

using MatchedPairs = CowArray<MatchedPair>;
using PairSpan = std::span<const MatchedPair>;

// Cuts an image into side x side cells, numbered row by row.
struct CellGrid {
  int side;
  Point<float> cellsPerPixel;

  static CellGrid withCellsOf(Point<float> size, int side) {
    return {side, {1 / std::max(size.x, 1.f), 1 / std::max(size.y, 1.f)}};
  }
  // With cells a little too large, so that the last pixels stay inside.
  static CellGrid covering(Size image, int side) {
    const auto cell = [&](int length) { return static_cast<float>(int(length / (side - 0.1))); };
    return withCellsOf({cell(image.width), cell(image.height)}, side);
  }

  int count() const { return side * side; }
  int cellOf(Point<float> point) const {
    const auto index = [&](float at) { return std::clamp(truncateTo<int>(at), 0, side - 1); };
    return index(point.x * cellsPerPixel.x) + side * index(point.y * cellsPerPixel.y);
  }

  // For each cell the pairs whose source lies in it, in their order.
  std::vector<MatchedPairs> group(PairSpan pairs) const {
    std::vector<MatchedPairs> cells(count());
    for (const MatchedPair& pair : pairs) cells[cellOf(pair.source)].Append(pair);
    return cells;
  }
};

}  // namespace lowlux::gloaming::align
