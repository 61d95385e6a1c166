#include "gloaming/denoise/modes/learned_filter.h"

#include <bit>
#include <cstring>

#include "gloaming/denoise/bands.h"
#include "kernels/window_sums.h"

namespace lowlux::gloaming {
namespace {

constexpr u8 kCompiledSets[] = {
#include "models/learned_filter.inc"
};
static_assert(sizeof kCompiledSets == kLearnedWeightSets * sizeof(LearnedWeightSet));
static_assert(std::endian::native == std::endian::little);

constexpr int kUnits = 4;
constexpr int kRadius = 3;
constexpr int kSide = 2 * kRadius + 1;

struct LearnedWeightsQ8 {
  i16 kernels[kUnits][kSide][kSide];
  i16 units[kUnits];
  i16 mean;
};

LearnedWeightsQ8 quantised(std::span<const float, kLearnedWeightCount> weights) {
  constexpr int kRowStride = 8;
  constexpr int kUnitStride = kSide * kRowStride + 1;
  const auto at = [&](int index) { return roundTo<i16>(weights[index] * 256); };
  LearnedWeightsQ8 q8;
  for (int u = 0; u < kUnits; ++u) {
    for (int y = 0; y < kSide; ++y) {
      for (int x = 0; x < kSide; ++x)
        q8.kernels[u][y][x] = at(u * kUnitStride + y * kRowStride + x);
    }
    q8.units[u] = at(kUnits * kUnitStride + u);
  }
  q8.mean = at(kUnits * kUnitStride + kUnits);
  return q8;
}

// The last eight rows of a plane, column by column, row y in place y % 8 of each. A 7 x 7 window is
// then one stretch of memory, and a convolution one dot product, which processors have
// instructions for.
class ColumnStrip {
 public:
  ColumnStrip(MemoryManager* memory, int width) : columns_(memory, {kPlaces, width + 1}, 0) {}

  void take(ConstPlane<u8> src, int y) {
    const u8* row = src.row(y);
    i16* place = columns_.data + y % kPlaces;
    for (int x = 0; x < src.width; ++x) place[x * kPlaces] = row[x];
  }

  // Row u of `sums` gets the convolution of unit u along row y, but for its ends.
  void convolve(const LearnedWeightsQ8& weights, int y, Plane<i32> sums) const {
    i16 taps[kUnits][kWindowLength] = {};
    for (int u = 0; u < kUnits; ++u) {
      for (int k = 0; k < kSide; ++k) {
        const int place = (y - kRadius + k) % kPlaces;
        for (int j = 0; j < kSide; ++j) taps[u][j * kPlaces + place] = weights.kernels[u][k][j];
      }
    }
    for (int x = kRadius; x < sums.width - kRadius; ++x) {
      const i16* window = columns_.data + (x - kRadius) * kPlaces;
      i32 sum[kUnits] = {};
      for (int i = 0; i < kWindowLength; ++i) {
        for (int u = 0; u < kUnits; ++u) sum[u] += window[i] * taps[u][i];
      }
      for (int u = 0; u < kUnits; ++u) sums.at(x, u) = sum[u];
    }
  }

 private:
  static constexpr int kPlaces = 8;
  // With an eighth column, whose taps are 0, a window is a whole number of any processor's vectors.
  static constexpr int kWindowLength = (kSide + 1) * kPlaces;

  OwnedPlane<i16> columns_;
};

// The units go from Q8 to Q4, so that with their weights they meet the mean in Q12.
auto outputFormula(const LearnedWeightsQ8& weights) {
  return [mean = weights.mean, units = std::to_array(weights.units)](u16 boxSum, auto... sums) {
    constexpr float kPerSample = 1.f / (kSide * kSide);
    u32 total = static_cast<i32>(static_cast<float>(boxSum * mean) * kPerSample * 16 + 0.5f);
    int u = 0;
    ((total += static_cast<u32>(std::max(sums, 0) >> 4) * units[u++]), ...);
    return std::clamp(static_cast<i32>(total + (1 << 11)) >> 12, 0, 255);
  };
}

void filterBand(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                const LearnedWeightsQ8& weights, Range rows) {
  ColumnStrip strip(memory, src.width);
  WindowSums<u8, u16> boxSums(memory, src, {kRadius, kRadius}, rows.begin);
  const OwnedPlane<i32> sums(memory, {src.width, kUnits}, 0);
  const int right = src.width - kRadius;

  for (int y = rows.begin - kRadius; y < rows.begin + kRadius; ++y) strip.take(src, y);
  for (int y = rows.begin; y < rows.end; ++y) {
    strip.take(src, y + kRadius);
    strip.convolve(weights, y, sums);
    boxSums.next(dst.row(y), outputFormula(weights), sums.row(0), sums.row(1), sums.row(2),
                 sums.row(3));
    for (const int x : {0, right}) std::copy_n(src.row(y) + x, kRadius, dst.row(y) + x);
  }
}

}  // namespace

LearnedWeightSet learnedWeightSet(int number) {
  assert(1 <= number && number <= kLearnedWeightSets);
  LearnedWeightSet set;
  std::memcpy(set.data(), kCompiledSets + (number - 1) * sizeof set, sizeof set);
  return set;
}

void LearnedDetailFilter(MemoryManager* memory, ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst,
                         std::span<const float, kLearnedWeightCount> weights) {
  if (src.width < kSide || src.height < kSide) return copyPlane(src, dst);
  const LearnedWeightsQ8 q8 = quantised(weights);
  forBands(pool, src.height - 2 * kRadius, [&](Range inner) {
    filterBand(memory, src, dst, q8, {inner.begin + kRadius, inner.end + kRadius});
  });
  for (const Range rows : {Range{0, kRadius}, Range{src.height - kRadius, src.height}}) {
    copyPlane(src.rows(rows), dst.rows(rows));
  }
}

}  // namespace lowlux::gloaming
