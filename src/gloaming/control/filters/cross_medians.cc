/*
 * Replaces samples by the median of a cross around them, with the rows shared out in bands that
 * run in parallel. The public functions fix the arm distances and the edge rule, filterBands makes
 * sure that source and destination differ, and crossMedianRows works through one band. A band
 * writes its own rows only but reads beyond them, so the source must stay unchanged until all
 * bands are done.
 */
#include "gloaming/control/filters/cross_medians.h"

#include "base/owned_plane.h"
#include "base/parallel.h"
#include "gloaming/control/filters/cross_median_rows.h"

namespace lowlux::gloaming {
namespace {

// On a plane of few rows, this cut shows at the bottom of CrossMedian7Parallel8's result.
constexpr int kBands = 16;

// Calls filterRows(source, destination, rows) with two different planes.
template <typename T, typename FilterRows>
void filterBands(MemoryManager* memory, Plane<T> src, Plane<T> dst, FilterRows filterRows) {
  OwnedPlane<T> copy;
  // In place, a copy becomes the source and the caller's plane the destination, since a window
  // must not meet rows that are already filtered.
  if (!dst.data || dst.data == src.data) {
    copy = clonePlane(memory, src);
    dst = std::exchange(src, copy.view());
  }
  runParts(kBands, [&](int band) {
    // Neighbouring bands share a bound, so no row is lost or done twice. Of 20 rows, band 3 takes
    // rows 3 and 4; with fewer than 16 rows some bands are empty.
    const Range rows{src.height * band / kBands, src.height * (band + 1) / kBands};
    if (rows.size() > 0) filterRows(src, dst, rows);
  });
}

template <int... kDistances, typename T>
void crossMedian(MemoryManager* memory, Plane<T> src, Plane<T> dst, int channels, Border border) {
  const auto rowAt = [=](int y, int dy) { return insideIndex(y + dy, src.height, border); };
  filterBands(memory, src, dst, [&](Plane<T> from, Plane<T> to, Range rows) {
    // The channel count has to be a template argument, so it is chosen here; whatever is not 1
    // counts as 2.
    if (channels == 1) {
      crossMedianRows<1, kDistances...>(memory, from, to, rows, border, rowAt);
    } else {
      crossMedianRows<2, kDistances...>(memory, from, to, rows, border, rowAt);
    }
  });
}

}  // namespace

void CrossMedian3Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst, int channels) {
  crossMedian<1>(memory, src, dst, channels, Border::kMirror);
}

void CrossMedian3Parallel10(MemoryManager* memory, Plane<u16> src, Plane<u16> dst, int channels) {
  crossMedian<1>(memory, src, dst, channels, Border::kMirror);
}

void CrossMedian5Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst, int channels) {
  crossMedian<1, 2>(memory, src, dst, channels, Border::kRepeat);
}

void CrossMedian5Parallel10(MemoryManager* memory, Plane<u16> src, Plane<u16> dst, int channels) {
  crossMedian<1, 2>(memory, src, dst, channels, Border::kRepeat);
}

void CrossMedian7Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst) {
  filterBands(memory, src, dst, [&](Plane<u8> from, Plane<u8> to, Range rows) {
    // A missing row is mirrored about the centre of the band's first window that needs it.
    const auto rowAt = [&](int y, int dy) {
      const int row = y + dy;
      // Of 100 rows the last band starts at 93, and row 100 becomes 2 * 97 - 100 = 94, whichever
      // window asks for it.
      const int centre = std::max(row - 3, rows.begin);
      return insideIndex(row < from.height ? row : 2 * centre - row, from.height, Border::kMirror);
    };
    crossMedianRows<1, 1, 2, 3>(memory, from, to, rows, Border::kMirror, rowAt);
  });
}

Result SparseCrossMedian7Parallel8(MemoryManager* memory, Plane<u8> src, Plane<u8> dst) {
  // This comes first because filterBands would take an empty destination as a wish to work in
  // place.
  if (!dst.data) return kOutOfMemory;
  const auto rowAt = [height = src.height](int y, int dy) {
    // Of 100 rows, row 98 takes row 95 in place of the missing 101.
    return insideIndex(y + dy < height ? y + dy : y - dy, height, Border::kMirror);
  };
  filterBands(memory, src, dst, [&](Plane<u8> from, Plane<u8> to, Range rows) {
    crossMedianRows<1, 2, 3>(memory, from, to, rows, Border::kMirror, rowAt);
  });
  return kOk;
}

}  // namespace lowlux::gloaming
