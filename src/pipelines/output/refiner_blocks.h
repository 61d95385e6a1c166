// The mask refiner's work at full size, on blocks of 2 x 2 pixels. The top left pixel's R, G and B
// are pushed away from the threshold and go through the tone curve; the block takes that colour,
// and its other three lumas keep their distance to the first, stretched by the same strength.
#pragma once

#include <array>

#include "pipelines/output/refiner_weights.h"

namespace lowlux {

class BlockRefiner {
 public:
  BlockRefiner(MemoryManager* memory, const RefinerSettings& settings);

  // In place; touches only those rows of blocks. Weights from `lines` must stay below 15,000,
  // which those of fitWeightLines do.
  void refineMaskRows(ImageRecord picture, const WeightLines& lines, Range blockRows) const;

 private:
  struct Run;

  // The push is shared between the colour channels and the luma: the brighter, the more colour.
  // Both are per unit of strength.
  struct Shares {
    double colour;  // of a channel's distance from the threshold
    double luma;    // in 256ths of a level
  };

  static Shares sharesAt(int luma, int threshold);

  void findStrengths(Run& run, const i32* slope, const i32* otherSlope, const i32* offset) const;
  void pushColours(Run& run) const;
  void applyToneCurve(Run& run) const;
  static void writeBlocks(const Run& run);

  const RefinerSettings settings_;
  std::array<Shares, 256> shares_;
  Buffer<u16> toneCurve_;  // from and to 256ths of a level
};

}  // namespace lowlux
