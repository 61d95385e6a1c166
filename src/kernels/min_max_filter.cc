#include "kernels/min_max_filter.h"

#include "kernels/filter_bands.h"
#include "kernels/row_windows.h"

namespace lowlux {
namespace {

// Replaces each row by the extremum of itself and all rows below it.
template <typename Extremum>
void foldUpward(Plane<u8> block, Extremum extremum) {
  for (int y = block.height - 2; y >= 0; --y) {
    mapRow(block.row(y), block.width, extremum, block.row(y), block.row(y + 1));
  }
}

// Rows come in blocks as high as the window, so each window is the tail of one block and the head
// of the next: three comparisons a sample for any height. A new block takes the place of the last
// one's tails as they are used up. Repeating the edge rows is the same as clipping the window.
template <typename Extremum>
void filterBand(MemoryManager* memory, const BandSource<u8>& source, Plane<u8> dst, int xRadius,
                int yRadius, Extremum extremum) {
  const Range band = source.band();
  const int side = 2 * yRadius + 1;
  RowWindows<u8> rowWindows(memory, dst.width, xRadius);
  OwnedPlane<u8> block(memory, {dst.width, side});
  Buffer<u8> headBuffer(memory, dst.width);
  const u8* head = nullptr;

  for (int i = 0; i < band.size() + side - 1; ++i) {
    const int y = band.begin - yRadius + i;
    const int slot = i % side;
    rowWindows.fold(source.row(std::clamp(y, 0, dst.height - 1)), block.row(slot), extremum);
    if (slot > 0) mapRow(headBuffer.data(), dst.width, extremum, head, block.row(slot));
    head = slot > 0 ? headBuffer.data() : block.row(0);
    if (slot == side - 1) foldUpward(block, extremum);
    if (i < side - 1) continue;
    mapRow(dst.row(y - yRadius), dst.width, extremum, block.row((slot + 1) % side), head);
  }
}

template <typename Extremum>
void extremumFilter(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius,
                    Extremum extremum) {
  if (radius < 1 || src.empty()) return;
  const int xRadius = std::min(radius, src.width - 1);
  const int yRadius = std::min(radius, src.height - 1);
  filterInBands(memory, src, dst, yRadius, usualBandHeight(src.size()),
                [&](const BandSource<u8>& source) {
                  filterBand(memory, source, dst, xRadius, yRadius, extremum);
                });
}

}  // namespace

void minFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius) {
  extremumFilter(memory, src, dst, radius, [](u8 a, u8 b) { return std::min(a, b); });
}

void maxFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int radius) {
  extremumFilter(memory, src, dst, radius, [](u8 a, u8 b) { return std::max(a, b); });
}

}  // namespace lowlux
