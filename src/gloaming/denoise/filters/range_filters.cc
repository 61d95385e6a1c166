/*
 * Smooths planes in blocks of rows with the kernels of range_kernels.h; the functions differ in
 * where the blocks lie and which are passed over. Block rows run in parallel through forBlockRows,
 * and rows at the top or bottom that fit no block are done one by one. A RangeFilterWork goes
 * along from level to level: it remembers which rows of the first mask are empty, and nextLevel
 * must follow each level, whichever path was taken. BlockRangeFilterLevel keeps no such state.
 */
#include "gloaming/denoise/filters/range_filters.h"

#include <functional>

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/filters/range_kernels.h"

namespace lowlux::gloaming {
namespace {

constexpr int kMostBands = 16;

// Calls filter(y) for every fourth of the rows `tops`, and gives the row below the last block.
template <typename Filter>
int forBlockRows(Range tops, Filter filter) {
  // Rounds up, so the last block may reach up to three rows past the end of `tops`; callers set
  // that end low enough. Tops from 1 to 11 give blocks at 1, 5 and 9, and 13 is returned. An empty
  // range returns its own beginning.
  const int count = ceilDiv(std::max(tops.size(), 0), kBlockSide);
  forRows({0, count}, [&](int index) { filter(tops.begin + kBlockSide * index); });
  return tops.begin + kBlockSide * count;
}

void copyBlockRow(ConstPlane<u8> src, Plane<u8> dst, int y) {
  copyPlane(src.rows({y, y + kBlockSide}), dst.rows({y, y + kBlockSide}));
}

// The first row and the last few sample by sample, and filterBlocks(y) between them.
template <typename T, typename FilterBlocks>
void filterInset(const RangeKernels<T>& kernels, int height, FilterBlocks filterBlocks) {
  kernels.singleRow(0, {0, 2});
  // A height of 12 gives blocks at 1 and 5 and leaves rows 9 to 11 to closingRows. The last block
  // ends at least one row above the bottom.
  kernels.closingRows(forBlockRows({1, height - kBlockSide}, filterBlocks));
}

void filterPlain(const RangeFilterWork& work, ConstPlane<u8> framed, Plane<u8> dst, int bands,
                 float strength) {
  const RangeKernels<u8> kernels(strength, framed, dst);
  const int height = framed.height;
  for (int y = 0; y < std::min(2, height); ++y) kernels.singleRow(y, {y, y + 2});

  const auto filterBlocks = [&](int y) { kernels.insetRows<2>(y, {}); };
  Range tops{2, height - kBlockSide - 1};
  if (bands > 1 && work.cutsIntoBands(height)) {
    // The first band and the rest have block grids of their own. A height of 1080 in 16 bands
    // gives 68: the first run covers rows 2 to 69 and the second starts at 69. Both write that
    // row, so the second must come after the first for its result to stand.
    const int bandHeight = roundDown((height + bands / 2) / bands, kBlockSide);
    forBlockRows({tops.begin, bandHeight}, filterBlocks);
    tops.begin = bandHeight + 1;
  }
  // In a plane of one or two rows no block fits and the range begins below the last row; the limit
  // brings the closing rows back into the plane.
  kernels.closingRows(std::min(forBlockRows(tops, filterBlocks), height - 1));
}

template <int kDistance>
void filterWithStars(RangeFilterWork& work, ConstPlane<u8> framed, Plane<u8> dst,
                     ConstPlane<u8> mask, float strength) {
  work.noteMask(mask);
  const RangeKernels<u8> kernels(strength, framed, dst);
  // Blocks start at row 0 here. A height of 8 is filled by the blocks at 0 and 4, yet the limit
  // below still has closingRows do row 7 over again, so it must run after the blocks.
  const int below = forBlockRows({0, framed.height - kBlockSide + 1}, [&](int y) {
    // The test for an empty mask comes first, because noteMask records nothing for one and
    // leavesOut needs recorded rows.
    if (!mask.empty() && work.leavesOut(y)) return copyBlockRow(framed, dst, y);
    kernels.starRows<kDistance>(y, BlockMask::at(y, mask));
  });
  kernels.closingRows(std::min(below, framed.height - 1));
}

}  // namespace

template <typename T>
void BlockRangeFilterLevel(ConstPlane<T> src, Plane<T> dst, ConstPlane<u8> mask, float strength) {
  if (src.empty()) return;
  const RangeKernels<T> kernels(strength, src, dst);
  filterInset(kernels, src.height, [&](int y) {
    kernels.template insetRows<1>(y, BlockMask::at(y, mask, BlockMask::Spares::kEveryZero));
  });
}

template void BlockRangeFilterLevel(ConstPlane<u8>, Plane<u8>, ConstPlane<u8>, float);
template void BlockRangeFilterLevel(ConstPlane<u16>, Plane<u16>, ConstPlane<u8>, float);

void RangeFilterWork::noteMask(ConstPlane<u8> mask) {
  // Only the first mask that is not empty is recorded; later calls change nothing, and finer
  // levels go on using its rows.
  if (mask.empty() || rowIsEmpty_.size() > 0) return;
  rowIsEmpty_ = Buffer<bool>(memory_, mask.height);
  for (int y = 0; y < mask.height; ++y) {
    rowIsEmpty_[y] = std::all_of(mask.row(y), mask.row(y) + mask.width, std::logical_not<>());
  }
  levelsSinceMask_ = 0;
}

// Sizes round down from level to level, so a finer level can have rows below the mask's last one.
bool RangeFilterWork::leavesOut(int y) const {
  // Each level since the mask halves y once more: two levels on, row 72 becomes 18 and falls in
  // mask row 4. The shift stops at 31 because shifting an int by 32 or more is undefined.
  const std::size_t row = (y >> std::min(levelsSinceMask_, 31)) / kBlockSide;
  return rowIsEmpty_[std::min(row, rowIsEmpty_.size() - 1)];
}

void RangeWeightedLevelFilter(RangeFilterWork& work, const PaddedLevel& src, Plane<u8> dst,
                              ConstPlane<u8> mask, int window, float strength) {
  constexpr std::array kByWindow{filterWithStars<1>, filterWithStars<2>, filterWithStars<3>};
  // Written as a negation so that a strength that is not a number also leads to the copy.
  if (!(strength > 0) || dst.empty()) {
    copyPlane(src.inner(), dst);
  } else if (!work.cutsIntoBands(dst.height)) {
    filterPlain(work, src.inner(), dst, 1, strength);
  } else if (1 <= window && window <= std::ssize(kByWindow)) {
    kByWindow[window - 1](work, src.inner(), dst, mask, strength);
  }
  work.nextLevel();
}

void RangeWeightedLevelFilter5x5(RangeFilterWork& work, ConstPlane<u8> src, Plane<u8> dst,
                                 ConstPlane<u8> mask, float strength) {
  if (mask.empty() || src.empty()) {
    // The plain filter calls nextLevel itself, so returning here counts the level once.
    return RangeWeightedLevelFilter5x5Plain(work, src, dst, kMostBands, strength);
  }
  work.noteMask(mask);
  // The kernels read from a framed copy, which supplies the two pixels beyond each edge and leaves
  // `dst` free to be written.
  const PaddedLevel copy(work.memory(), src);
  const RangeKernels<u8> kernels(std::max(1.f, strength), copy.inner(), dst);
  filterInset(kernels, src.height, [&](int y) {
    if (work.leavesOut(y)) return copyBlockRow(copy.inner(), dst, y);
    kernels.insetRows<2>(y, BlockMask::at(y, mask));
  });
  work.nextLevel();
}

void RangeWeightedLevelFilter5x5Plain(RangeFilterWork& work, ConstPlane<u8> src, Plane<u8> dst,
                                      int bandCount, float strength) {
  if (!src.empty()) {
    const PaddedLevel copy(work.memory(), src);
    // A count of zero or less stands for the maximum, and larger counts are cut to it.
    const int bands = bandCount > 0 ? std::min(bandCount, kMostBands) : kMostBands;
    filterPlain(work, copy.inner(), dst, bands, std::max(1.f, strength));
  }
  work.nextLevel();
}

}  // namespace lowlux::gloaming
