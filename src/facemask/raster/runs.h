// Removal of thin structures: short runs of 255 in rows and columns.
#pragma once

#include "facemask/coordinates.h"

namespace lowlux::facemask {

// Calls visit(range) for each maximal run of indices below `count` that isSet(index).
template <typename IsSet, typename Visit>
void forEachRun(int count, IsSet isSet, Visit visit) {
  for (int i = 0; i < count; ++i) {
    const int begin = i;
    while (i < count && isSet(i)) ++i;
    if (i > begin) visit(Range{begin, i});
  }
}

// Clears the runs in rows that are shorter than `minimum`.
void MaskClearShortRuns(MaskPlaneView mask, int minimum);

// The next two clear runs in the rows, then in the columns, but none that reaches the right or the
// bottom border. This one: runs up to `maximum` long.
void MaskRemoveThinRuns(MaskPlaneView mask, int maximum);

// Between two columns, both included, from a row downward.
struct ProtectedRegion {
  int left;
  int top;
  int right;
};
// Single pixels anywhere, and runs shorter than `minimum` outside the region. For runs in columns
// the region has no top.
void MaskRemoveThinRunsOutside(MaskPlaneView mask, const ProtectedRegion& region, int minimum);

}  // namespace lowlux::facemask
