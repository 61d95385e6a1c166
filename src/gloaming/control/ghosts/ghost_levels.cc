/*
 * Turns window sums into weights through lookup tables made once for a noise level.
 * `GhostMapCombine` looks up a level per block, stores the levels over the luma sums, and only
 * then weighs them, since weighing looks at neighbouring rows. `CombineGhostMaps` later adds up
 * the finished maps of a burst to show where the other frames contribute too little.
 */
#include "gloaming/control/ghosts/ghost_levels.h"

#include <algorithm>
#include <cmath>

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

constexpr int kChromaWindowArea = 9;
constexpr u16 kWeakLevel = 6;

// The least likeness, out of 256, of the levels 1 to 8.
constexpr int kLevelThresholds[] = {2, 4, 7, 14, 26, 59, 97, 161};

// The level is the number of thresholds not above the rounded likeness. A square equal to `decay`
// gives 256 x exp(-1), rounded to 94, which passes six thresholds: level 6. Twice that square
// gives 35 and level 5, which weighs 0.
u8 levelOf(int square, float decay) {
  const float likeness = static_cast<float>(std::exp(double{static_cast<float>(-square) / decay}));
  const int rounded = truncateTo<int>(256 * likeness + 0.5f);
  return static_cast<u8>(std::ranges::upper_bound(kLevelThresholds, rounded) - kLevelThresholds);
}

constexpr u8 weightOf(u16 level) {
  return level > kWeakLevel + 1 ? 255 : level > kWeakLevel ? 127 : level == kWeakLevel ? 63 : 0;
}

void weighRow(ConstPlane<u16> levels, int y, Plane<u8> map) {
  u8* weights = map.row(y);
  mapRow(weights, map.width, weightOf, levels.row(y));
  if (y == 0 || y == map.height - 1) return;
  const u16* const around[] = {levels.row(y - 1), levels.row(y), levels.row(y + 1)};
  const int last = map.width - 1;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 1; x < last; ++x) {
    // Counts levels, not weights, so changing `weights` in place cannot affect later samples. The
    // centre never counts itself, because only a level of 6 is at stake.
    u16 poor = 0;
    for (const u16* row : around) {
      for (int i = x - 1; i <= x + 1; ++i) poor += row[i] < kWeakLevel;
    }
    // A weak match among poor ones is chance.
    const bool isChance = (weights[x] == weightOf(kWeakLevel)) & (poor >= 2);
    weights[x] = isChance ? 0 : weights[x];
  }
}

}  // namespace

void BuildFusionWeightLut(int squares, int windowArea, float decay, std::span<u8> levels) {
  for (std::size_t sum = 0; sum < levels.size(); ++sum) {
    const float mean = static_cast<float>(sum) / static_cast<float>(windowArea);
    // For 9 samples and a decay of 3, a sum of 18 has mean 2 and square 4; the likeness rounds to
    // 67, so the level is 6. A sum of 12 truncates to square 1 and reaches level 8.
    levels[sum] = levelOf(std::min(truncateTo<int>(mean * mean), squares - 1), decay);
  }
}

LevelTables::LevelTables(float noiseLevel, int lumaWindowArea)
    : luma(256 * lumaWindowArea), chroma(256 * kChromaWindowArea) {
  // At least 1, since the decay is a divisor. Capping squares at 15 x `decay` - 1 loses nothing:
  // the likeness there already rounds to 0.
  const int decay = std::max(truncateTo<int>(noiseLevel * 3), 1);
  BuildFusionWeightLut(15 * decay, lumaWindowArea, static_cast<float>(decay), luma);
  BuildFusionWeightLut(15 * decay, kChromaWindowArea, static_cast<float>(decay), chroma);
}

void GhostMapCombine(DifferenceSums& sums, const LevelTables& tables, Plane<u8> map) {
  const auto worstLevel = [luma = tables.luma.data(), chroma = tables.chroma.data()](u16 y, u16 u,
                                                                                     u16 v) {
    // Chroma levels never rise with the sum, so the larger of the two sums gives the worse level
    // with one lookup.
    return std::min(luma[y], chroma[std::max(u, v)]);
  };
  const Plane<u16> levels = sums[0];
  mapInParts(levels, worstLevel, sums[0].view(), sums[1].view(), sums[2].view());
  forRows({0, map.height}, [&](int y) { weighRow(levels, y, map); });
}

float CombineGhostMaps(MemoryManager* memory, std::span<const OwnedPlane<u8>> maps, int refIndex,
                       Plane<u8> combined) {
  const int count = static_cast<int>(maps.size());
  // Needs at least two maps, since `enough` is a divisor. With four it is 384, and weights 255, 63
  // and 0 sum to 318, leaving 66 x 255 / 384 = 43.
  const int enough = 128 * (count - 1);
  const auto shortfall = [enough](int sum) {
    return truncateTo<u8>(static_cast<float>(enough - sum) * 255 / static_cast<float>(enough));
  };
  Buffer<u16> sums(memory, combined.width);
  i64 uncovered = 0;
  for (int y = 0; y < combined.height; ++y) {
    std::ranges::fill(sums, 0);
    for (int i = 0; i < count; ++i) {
      if (i != refIndex)
        mapRow(sums.data(), combined.width, std::plus(), sums.data(), maps[i].row(y));
    }
    mapRow(combined.row(y), combined.width, shortfall, sums.data());
    // Counts the samples whose shortfall is not 0 after truncation, so a sum of 383 out of 384 is
    // still covered.
    uncovered += combined.width - std::count(combined.row(y), combined.row(y) + combined.width, 0);
  }
  return static_cast<float>(uncovered) / static_cast<float>(combined.size().area());
}

}  // namespace lowlux::gloaming
