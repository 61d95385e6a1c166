/*
 * Blends a brightness-mapped source plane into a target plane in place, row by row. Two 256-entry
 * tables, filled once per call, hold the whole weighting: one is looked up by the source's local
 * mean, the other by how far that mean, once mapped, lies from the target's. transferHighlights
 * works out both means for a row and hands them on with the pixels, and runs without weight are
 * skipped. smoothedByCubic takes no part in this; it only prepares a brightness table.
 */
#include "pipelines/align/highlight_transfer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "imagelib/matrix.h"
#include "kernels/window_sums.h"

namespace lowlux {
namespace {

constexpr int kLevels = 256;
constexpr int kCubicTerms = 4;
constexpr int kFreeDifference = 2;
constexpr float kDifferenceSpread = 200;
constexpr int kRunLength = 32;  // pixels that are skipped together

struct TransferRow {
  const u8* source;
  const u8* sourceMean;
  const u8* targetMean;
  u8* target;
};

class Transfer {
 public:
  Transfer(const BrightnessLut& table, const PipelineTraits::Transfer& rules)
      : table_(table), rules_(rules) {
    for (int v = 0; v < kLevels; ++v) {
      // The weight climbs from 0 at rampStart to 1 over rampLength levels and drops back to 0 at
      // 255. With a start of 200 and a length of 20, level 210 gets 10/20 = 0.5 and level 250 gets
      // 5/20 = 0.25.
      const int ramp = std::clamp(std::min(v - rules.rampStart, 255 - v), 0, rules.rampLength);
      levelWeight_[v] = static_cast<float>(ramp) / static_cast<float>(rules.rampLength);
      // Means up to 2 apart agree fully. At 22 apart the excess is 20 and the factor is exp(-400 /
      // 200), about 0.14.
      const int excess = std::max(v - kFreeDifference, 0);
      const double exponent = static_cast<float>(-excess * excess) / kDifferenceSpread;
      agreement_[v] = static_cast<float>(std::exp(exponent));
    }
  }

  void apply(const TransferRow& row, int width) const {
    int x = 0;
    for (; x + kRunLength <= width; x += kRunLength) {
      if (hasWeight(row.sourceMean + x)) blend(row, x, kRunLength);
    }
    // The rest is shorter than kRunLength, so it fits blend's arrays. It needs no test, because a
    // weight of 0 leaves the target's pixel as it is.
    blend(row, x, width - x);
  }

 private:
  // Whether any mean of a run lies on the ramp. Adding 1 wraps the clipped level, 255, to 0.
  bool hasWeight(const u8* means) const {
    u8 highest = 0;
#pragma GCC unroll 1  // Unrolled, it would not be vectorised.
    for (int i = 0; i < kRunLength; ++i) highest = std::max<u8>(highest, means[i] + 1);
    return highest > rules_.rampStart + 1;
  }

  // The look-ups have a loop of their own, so that the arithmetic vectorises.
  void blend(TransferRow row, int first, int count) const {
    std::array<float, kRunLength> weights;
    std::array<u8, kRunLength> wanted;
    for (int i = 0, x = first; i < count; ++i, ++x) {
      const u8 mean = row.sourceMean[x];
      weights[i] = agreement_[std::abs(table_[mean] - row.targetMean[x])] * levelWeight_[mean];
      wanted[i] = table_[row.source[x]];
    }
    const auto mixed = [halfWay = rules_.halfWay](float t, u8 to, u8 from) {
      const float mix = t * to + (1 - t) * from;
      // From 100 towards a mix of 111, halfWay gives 100 + 11 / 2 = 105; otherwise the result is
      // 111.
      return halfWay ? from + static_cast<int>(mix - from) / 2 : static_cast<int>(mix);
    };
    mapRow(row.target + first, count, mixed, weights.data(), wanted.data(), row.target + first);
  }

  BrightnessLut table_;
  PipelineTraits::Transfer rules_;
  std::array<float, kLevels> levelWeight_;  // by the source's mean
  std::array<float, kLevels> agreement_;    // by the difference of the means
};

}  // namespace

BrightnessLut smoothedByCubic(const BrightnessLut& table) {
  using wicken::matMul;
  wicken::Matrix powers(kLevels, kCubicTerms), transposed(kCubicTerms, kLevels), levels(kLevels, 1);
  for (int k = 0; k < kLevels; ++k) {
    const float x = static_cast<float>(k) / 255;
    const std::array<float, kCubicTerms> terms{x * x * x, x * x, x, 1};
    for (int i = 0; i < kCubicTerms; ++i) powers(k, i) = transposed(i, k) = terms[i];
    levels(k) = static_cast<float>(table[k]) / 255;
  }
  // These are the normal equations, a system of only 4 by 4 for all 256 levels.
  const wicken::Matrix cubic = matMul(
      powers, wicken::solveLinearIterative(matMul(transposed, powers), matMul(transposed, levels)));
  BrightnessLut smooth;
  for (int k = 0; k < kLevels; ++k) {
    // The cubic may overshoot 0..1, so it is clamped before it is rounded to a byte.
    smooth[k] = truncateTo<u8>(double{std::clamp(cubic(k), 0.0f, 1.0f) * 255} + 0.5);
  }
  return smooth;
}

void transferHighlights(MemoryManager* memory, ConstPlane<u8> source, Plane<u8> target,
                        const BrightnessLut& table, const PipelineTraits::Transfer& rules) {
  const Transfer transfer(table, rules);
  const Window window{rules.meanRadius, rules.meanRadius};
  const BoxMean<u8> mean(window);
  const auto transferBand = [&](const BandSource<u8>& before) {
    const Range band = before.band();
    // The band overwrites the target as it goes, while the window still needs the old neighbouring
    // rows, so these come from `before`. The source is not written and is read directly.
    const auto targetRow = [&before](int y) { return before.row(y); };
    WindowSums<u8, u16> sourceSums(memory, source, window, band.begin);
    WindowSums<u8, u16> targetSums(memory, target.size(), targetRow, window, band.begin);
    OwnedPlane<u8> means(memory, {target.width, 2});
    // Both sums move on by one row per call, so each is called exactly once per y, in order from
    // band.begin.
    for (int y = band.begin; y < band.end; ++y) {
      sourceSums.next(means.row(0), mean);
      targetSums.next(means.row(1), mean);
      transfer.apply({source.row(y), means.row(0), means.row(1), target.row(y)}, target.width);
    }
  };
  filterInBands(memory, target, target, window.yRadius, usualBandHeight(target.size()),
                transferBand);
}

}  // namespace lowlux
