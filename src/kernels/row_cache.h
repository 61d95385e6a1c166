#pragma once

#include <array>
#include <utility>

#include "base/owned_plane.h"

namespace lowlux {

// A plane that is never whole: makeRow(y, row) makes a row when it is asked for, and the row stays
// until one a multiple of four away takes its place. Enough for a reduction or an expansion that
// walks down a level, so that each row is made once.
template <typename T, typename MakeRow>
class RowCache {
 public:
  RowCache(MemoryManager* memory, int width, MakeRow makeRow)
      : rows_(memory, {width, kRows}), makeRow_(std::move(makeRow)) {
    held_.fill(-1);
  }

  const T* operator()(int y) {
    const int slot = y % kRows;
    if (std::exchange(held_[slot], y) != y) makeRow_(y, rows_.row(slot));
    return rows_.row(slot);
  }

 private:
  static constexpr int kRows = 4;

  OwnedPlane<T> rows_;
  std::array<int, kRows> held_;
  MakeRow makeRow_;
};

template <typename T, typename MakeRow>
RowCache<T, MakeRow> cachedRows(MemoryManager* memory, int width, MakeRow makeRow) {
  return {memory, width, std::move(makeRow)};
}

}  // namespace lowlux
