#include "facemask/raster/runs.h"

#include "base/plane_ops.h"

namespace lowlux::facemask {
namespace {

template <typename IsThin>
void clearRowRuns(MaskPlaneView mask, IsThin isThin) {
  for (int y = 0; y < mask.height; ++y) {
    const auto isSet = [&](int x) { return mask.at(x, y) == kFace; };
    forEachRun(mask.width, isSet, [&](Range run) {
      if (isThin(y, run)) fillPlane(mask.crop({run.begin, y, run.end, y + 1}), 0);
    });
  }
}

template <typename ThinInRow, typename ThinInColumn>
void clearEndedRuns(MaskPlaneView mask, ThinInRow thinInRow, ThinInColumn thinInColumn) {
  clearRowRuns(mask, [&](int y, Range run) { return run.end < mask.width && thinInRow(y, run); });
  for (int x = 0; x < mask.width; ++x) {
    const auto isSet = [&](int y) { return mask.at(x, y) == kFace; };
    forEachRun(mask.height, isSet, [&](Range run) {
      if (run.end == mask.height || !thinInColumn(x, run)) return;
      fillPlane(mask.crop({x, run.begin, x + 1, run.end}), 0);
    });
  }
}

}  // namespace

void MaskClearShortRuns(MaskPlaneView mask, int minimum) {
  clearRowRuns(mask, [=](int, Range run) { return run.size() < minimum; });
}

void MaskRemoveThinRuns(MaskPlaneView mask, int maximum) {
  const auto isThin = [=](int, Range run) { return run.size() <= maximum; };
  clearEndedRuns(mask, isThin, isThin);
}

void MaskRemoveThinRunsOutside(MaskPlaneView mask, const ProtectedRegion& region, int minimum) {
  const auto isThin = [=](Range run, bool outside) {
    return run.size() == 1 || (outside && run.size() < minimum);
  };
  const auto inRow = [&](int y, Range run) {
    return isThin(run, run.begin > region.right || y < region.top || run.end < region.left);
  };
  const auto inColumn = [&](int x, Range run) {
    return isThin(run, !within(x, region.left, region.right));
  };
  clearEndedRuns(mask, inRow, inColumn);
}

}  // namespace lowlux::facemask
