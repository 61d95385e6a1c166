// Range-weighted filters of whole planes; range_kernels.h has their arithmetic. A higher strength
// smooths across larger differences. A mask has a byte for every 4 x 4 samples (see blockFactor),
// its last row and column repeating, or is {}.
#pragma once

#include "base/memory/buffer.h"
#include "gloaming/denoise/resample/levels.h"

namespace lowlux::gloaming {

// The star of distance 1 between edges that are filtered sample by sample. Blocks whose byte is 0
// are copied. `dst` is another plane of the same size.
template <typename T>
void BlockRangeFilterLevel(ConstPlane<T> src, Plane<T> dst, ConstPlane<u8> mask, float strength);
inline constexpr auto& BlockRangeFilterLevel8 = BlockRangeFilterLevel<u8>;
inline constexpr auto& BlockRangeFilterLevel10 = BlockRangeFilterLevel<u16>;

// What the filters below carry from one level of a pyramid to the next finer one: the rows that the
// first mask in use leaves out altogether are left out at the finer levels too.
class RangeFilterWork {
 public:
  enum class Cut { kBands, kWhole };

  explicit RangeFilterWork(MemoryManager* memory, Cut cut = Cut::kBands)
      : memory_(memory), cut_(cut) {}

  MemoryManager* memory() const { return memory_; }
  // Levels under 65 rows never are.
  bool cutsIntoBands(int height) const { return cut_ == Cut::kBands && height >= 65; }

  // Only the first mask that is not empty counts.
  void noteMask(ConstPlane<u8> mask);
  // Whether the blocks at row y of this level are left out.
  bool leavesOut(int y) const;
  // The filters call this when they end; a caller does for a level that it passes over.
  void nextLevel() { ++levelsSinceMask_; }

 private:
  MemoryManager* memory_;
  Cut cut_;
  Buffer<bool> rowIsEmpty_;
  int levelsSinceMask_ = 0;
};

// The star of distance `window`, 1 to 3; another window writes nothing, and a strength not above 0
// copies. The frame of `src` must be filled. A level that is not cut into bands gets the star of
// distance 2 without a mask, whatever was asked for.
void RangeWeightedLevelFilter(RangeFilterWork& work, const PaddedLevel& src, Plane<u8> dst,
                              ConstPlane<u8> mask, int window, float strength);

// The star of distance 2 between edges that are filtered sample by sample, at a strength of at
// least 1. `dst` may be `src`.
void RangeWeightedLevelFilter5x5(RangeFilterWork& work, ConstPlane<u8> src, Plane<u8> dst,
                                 ConstPlane<u8> mask, float strength);

// The same without a mask. Blocks start at the rows 4k + 2 in the first of `bandCount` bands, and
// at 4k + 1 below it. A count below 1 or above 16 stands for 16.
void RangeWeightedLevelFilter5x5Plain(RangeFilterWork& work, ConstPlane<u8> src, Plane<u8> dst,
                                      int bandCount, float strength);

}  // namespace lowlux::gloaming
