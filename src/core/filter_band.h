// Lets a filter that reads neighbouring rows run in place on several threads.
#pragma once

#include <vector>

#include "base/function_ref.h"
#include "base/owned_plane.h"
#include "base/parallel.h"

namespace lowlux {

// Some rows of a plane, with copies of the `margin` rows on each side that others may overwrite.
class FilterBand {
 public:
  FilterBand(MemoryManager* memory, ConstPlane<u8> plane, Range rows, int margin)
      : plane_(plane),
        rows_(rows),
        above_(clonePlane(memory, plane.rows({std::max(rows.begin - margin, 0), rows.begin}))),
        below_(clonePlane(memory,
                          plane.rows({rows.end, std::min(rows.end + margin, plane.height)}))) {}

  Range rows() const { return rows_; }

  // Row `y` of the plane, within the band or its margins.
  const u8* row(int y) const {
    if (y < rows_.begin) return above_.row(y - rows_.begin + above_.height);
    return y < rows_.end ? plane_.row(y) : below_.row(y - rows_.end);
  }

 private:
  ConstPlane<u8> plane_;
  Range rows_;
  OwnedPlane<u8> above_;
  OwnedPlane<u8> below_;
};

// Cuts a plane that is not empty into bands and then calls `filter` on them side by side.
inline void filterInBands(MemoryManager* memory, ConstPlane<u8> plane, int margin,
                          FunctionRef<void(const FilterBand&)> filter) {
  const int step = ceilDiv(plane.height, partsFor(plane.size()));
  std::vector<FilterBand> bands;
  for (int top = 0; top < plane.height; top += step) {
    bands.emplace_back(memory, plane, Range{top, std::min(top + step, plane.height)}, margin);
  }
  runParts(static_cast<int>(bands.size()), [&](int index) { filter(bands[index]); });
}

}  // namespace lowlux
