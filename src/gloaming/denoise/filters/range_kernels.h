// The arithmetic of the range-weighted filters. A sample becomes the weighted mean of itself, at
// weight 256, and of neighbours that weigh up to 128, the less the more they differ from it.
//
// Inside a plane, the samples of a 4 x 4 block share their weights: a direction weighs by how much
// the whole block differs from its copy one step that way. The directions form a star:
//
//   distance 1   . . .     distance 2   .   .   .
//                . o .                    . . .
//                . . .                  . . o . .
//                                         . . .
//                                       .   .   .
//
// Near the plane's edges each of the eight nearest neighbours has a weight of its own.
#pragma once

#include <array>
#include <span>

#include "base/plane.h"

namespace lowlux::gloaming {

// 255 x exp(-i^2 / (512 x strength)), except for 256 at 0. A neighbour weighs half an entry.
class RangeTable {
 public:
  static constexpr int kSize = 800;

  explicit RangeTable(float strength);

  int operator[](int index) const { return entries_[index]; }
  int weight(int index) const { return entries_[index] >> 1; }

 private:
  std::array<u16, kSize> entries_;
};

inline constexpr int kBlockSide = 4;

// The byte of a block that is smoothed as if there were no mask.
inline constexpr u8 kNeutralWeight = 64;

// What a block's byte in a mask multiplies the block's differences by, in 64ths. Bytes 1 to 64 are
// neutral, higher ones smooth more, and 0 hardly at all.
constexpr int blockFactor(int maskByte) {
  return maskByte == 0 ? 1024 : maskByte <= kNeutralWeight ? 64 : (256 - maskByte) / 3;
}

// The bytes of one row of blocks. The last one repeats; none at all is neutral.
struct BlockMask {
  // Which blocks of byte 0 stay as they are: all, or those whose partner in a pair is 0 too.
  enum class Spares { kEveryZero, kPairsOfZeros };

  std::span<const u8> bytes;
  Spares spares = Spares::kPairsOfZeros;

  // For the blocks at sample row y; `mask` may be empty.
  static BlockMask at(int y, ConstPlane<u8> mask, Spares spares = Spares::kPairsOfZeros);

  int byteOf(int block) const;
  bool isSpared(int block) const;
};

// Each operation writes some samples of `dst`, which is another plane of the size of `src`.
// Differences of 10-bit samples count in 8-bit levels, and their blocks stop at 1020.
template <typename T>
class RangeKernels {
 public:
  RangeKernels(float strength, ConstPlane<T> src, Plane<T> dst)
      : table_(strength), src_(src), dst_(dst) {}

  // Rows y to y + 3 in pairs of blocks from column 0, and the columns left over one by one. Reads
  // kDistance samples beyond every edge of the source.
  // Also: StarBlock3x3, StarBlock5x5, StarBlock7x7, RangePixel3x3.
  template <int kDistance>
  void starRows(int y, BlockMask mask) const;

  // Rows y to y + 3 in pairs of blocks from column 1, and the others one by one with the neighbours
  // that the plane has. Reads kDistance rows above and below, and kDistance - 1 columns to the
  // left.
  // Also: BlockRangeFilterRowGroup8, RangeRowBlock5x5.
  template <int kDistance>
  void insetRows(int y, BlockMask mask) const;

  // One row sample by sample, with the neighbours that the plane has in `neighbourRows`.
  // Also: RangeEdgeRow3x3, RangeInnerRow3x3.
  void singleRow(int y, Range neighbourRows) const;
  // All rows from y down in that way.
  void closingRows(int y) const;

 private:
  void singleSamples(const Rect& samples, const Rect& neighbours) const;
  template <int kDistance>
  void starBlocks(Point<int> corner, int blocks, BlockMask mask) const;

  RangeTable table_;
  ConstPlane<T> src_;
  Plane<T> dst_;
};

}  // namespace lowlux::gloaming
