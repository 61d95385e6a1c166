/*
 * Runs a small fixed-point network over the interior of a byte plane and copies the border. The
 * float weights are first rounded to Q8, then the interior is cut into strips that run as separate
 * parts. Each strip goes through its tiles from the top: samples become floats, a convolution
 * gives four sums per pixel, running box sums give the mean, and weighRow joins them into bytes.
 * Strips share only the weights and the source, and they read beyond their own output, so source
 * and destination must not overlap.
 */
#include "gloaming/denoise/modes/learned_filter.h"

#include <bit>

#include "base/parallel.h"
#include "base/plane_ops.h"
#include "kernels/window_sums.h"
#include "nn/weighted/convolution.h"

namespace lowlux::gloaming {
namespace {

// The included bytes are reinterpreted as floats in native byte order. bit_cast also demands the
// exact size: 3 sets of 233 floats are 2796 bytes, and any other length does not compile.
static_assert(std::endian::native == std::endian::little);
constexpr auto kCompiledSets =
    std::bit_cast<std::array<LearnedWeightSet, kLearnedWeightSets>>(std::to_array<u8>({
#include "models/learned_filter.inc"
    }));

constexpr int kUnits = 4;
constexpr int kRadius = 3;
constexpr int kSide = 2 * kRadius + 1;
constexpr int kTaps = kSide * kSide;
// The part of a strip that is filtered at once: its sums stay in the cache.
constexpr Size kTile{256 - 2 * kRadius, 14};
// One part of the work, 250 x 168 samples. With the margin of 3 on each side its source is 256
// wide.
constexpr Size kStrip{kTile.width, 12 * kTile.height};

struct LearnedWeightsQ8 {
  // Whole numbers. Floats hold their sums exactly, and vectors multiply floats the fastest.
  std::array<float, kUnits * kTaps> kernels;
  i16 units[kUnits];
  i16 mean;
};

// Packs the kernels without the gaps of the source layout. Row 2, column 3 of unit 1 is read at 57
// + 16 + 3 = 76 and stored at 49 + 14 + 3 = 66; a weight of 0.5 becomes 128. It is constexpr so
// that the compiled-in sets can be checked while compiling.
constexpr LearnedWeightsQ8 quantised(std::span<const float, kLearnedWeightCount> weights) {
  constexpr int kRowStride = 8;
  constexpr int kUnitStride = kSide * kRowStride + 1;
  const auto at = [&](int index) { return roundTo<i16>(weights[index] * 256); };
  LearnedWeightsQ8 q8{};
  for (int u = 0; u < kUnits; ++u) {
    for (int y = 0; y < kSide; ++y) {
      for (int x = 0; x < kSide; ++x)
        q8.kernels[(u * kSide + y) * kSide + x] = at(u * kUnitStride + y * kRowStride + x);
    }
    q8.units[u] = at(kUnits * kUnitStride + u);
  }
  q8.mean = at(kUnits * kUnitStride + kUnits);
  return q8;
}

// Whether floats hold every sum of a kernel over bytes exactly.
constexpr bool hasExactSums(const LearnedWeightsQ8& weights) {
  // This is 2 to the 24th, up to which a float holds every whole number. The magnitudes times 255
  // bound each partial sum too, so the order of the additions cannot matter.
  constexpr float kLargestExact = 1 << std::numeric_limits<float>::digits;
  for (int u = 0; u < kUnits; ++u) {
    float largest = 0;
    for (float weight : std::span(weights.kernels).subspan(u * kTaps, kTaps)) {
      largest += std::max(weight, -weight) * 255;
    }
    if (largest > kLargestExact) return false;
  }
  return true;
}
// Covers the compiled-in sets only; weights from a caller meet just the assert in
// LearnedDetailFilter.
static_assert(std::ranges::all_of(kCompiledSets, hasExactSums, quantised),
              "A trained kernel is too large: see LearnedDetailFilter");

// Makes row y of the output. The units go from Q8 to Q4, so that with their weights they meet the
// mean in Q12.
void weighRow(const LearnedWeightsQ8& weights, const u16* boxSums, nn::Tensor<float> units, int y,
              u8* out) {
  // A box mean of 100 with weight 256 is 25600 in Q8 and 409600 in Q12. A unit sum of 5120, which
  // is 20 in Q8, becomes 320 in Q4, and with weight -64 it adds -20480. The total of 389120 is 95
  // in Q12, as 100 - 20 / 4 should be.
  constexpr float kPerSample = 1.f / kTaps;
  // Local copies, since `out` points to bytes, which may alias the weights as far as the compiler
  // knows.
  const auto unitWeights = std::to_array(weights.units);
  const i16 meanWeight = weights.mean;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < units.width; ++x) {
    const float mean = static_cast<float>(boxSums[x] * meanWeight) * kPerSample;
    // The total is unsigned so that negative terms wrap in a defined way; it is read as signed
    // again before the shift.
    u32 total = static_cast<i32>(mean * 16 + 0.5f);
    for (int u = 0; u < kUnits; ++u) {
      const i32 unit = std::max(static_cast<i32>(units.row(u, y)[x]), 0) >> 4;
      total += static_cast<u32>(unit) * unitWeights[u];
    }
    out[x] = static_cast<u8>(std::clamp(static_cast<i32>(total + (1 << 11)) >> 12, 0, 255));
  }
}

// Tile by tile from the top down, so that all share their scratch and the sums of the boxes. `src`
// reaches kRadius beyond `dst` on every side.
void filterStrip(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                 const LearnedWeightsQ8& weights) {
  Buffer<float> inputs(memory, i64{src.width} * (kTile.height + 2 * kRadius));
  Buffer<float> outputs(memory, i64{kUnits} * dst.width * kTile.height);
  Buffer<u16> boxSums(memory, src.width);
  // Lives across the tiles and moves down one row with each next(), so that must be called exactly
  // once for each output row, in order.
  WindowSums<u8, u16> boxes(memory, src, {kRadius, kRadius}, kRadius);
  for (int top = 0; top < dst.height; top += kTile.height) {
    const Plane<u8> tile = dst.rows({top, std::min(top + kTile.height, dst.height)});
    // Row `top` of `src` lies kRadius above row `top` of `dst`, so no offset is needed, just 6
    // more rows.
    const ConstPlane<u8> around = src.rows({top, top + tile.height + 2 * kRadius});
    const nn::Tensor<float> samples(inputs.data(), {1, around.height, around.width});
    const nn::Tensor<float> sums(outputs.data(), {kUnits, tile.height, tile.width});
    mapSamples(samples.plane(0), std::identity(), around);
    nn::convolve(samples, nn::WholeFloatFilters{weights.kernels.data()}, {.kernel = {kSide, kSide}},
                 1, {}, sums);
    for (int y = 0; y < tile.height; ++y) {
      boxes.next(boxSums.data());
      // The box sums are indexed by source column, and output column 0 is source column 3.
      weighRow(weights, boxSums.data() + kRadius, sums, y, tile.row(y));
    }
  }
}

}  // namespace

LearnedWeightSet learnedWeightSet(int number) {
  assert(1 <= number && number <= kLearnedWeightSets);
  return kCompiledSets[number - 1];
}

void LearnedDetailFilter(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                         std::span<const float, kLearnedWeightCount> weights) {
  // A side under 7 has no pixel with a whole neighbourhood.
  if (src.width < kSide || src.height < kSide) return copyPlane(src, dst);
  const LearnedWeightsQ8 q8 = quantised(weights);
  assert(hasExactSums(q8));
  const Rect inner = interiorOf(src.size(), kRadius);
  // A plane of 1920 x 1080 has an interior of 1914 x 1074, hence 8 strips across and 7 down. Part
  // 10 is column 2 of row 1, with its corner at (503, 171). Strips at the right and bottom are
  // trimmed to the interior.
  const int stripsAcross = ceilDiv(inner.width(), kStrip.width);
  runParts(stripsAcross * ceilDiv(inner.height(), kStrip.height), [&](int i) {
    const Point<int> corner{inner.left + i % stripsAcross * kStrip.width,
                            inner.top + i / stripsAcross * kStrip.height};
    const Rect strip = Rect::at(corner, kStrip).intersected(inner);
    const Rect around{strip.left - kRadius, strip.top - kRadius, strip.right + kRadius,
                      strip.bottom + kRadius};
    filterStrip(memory, src.crop(around), dst.crop(strip), q8);
  });
  // The four edges overlap in the corners, which are copied twice with the same values.
  for (const Rect& edge : {Rect{0, 0, src.width, inner.top},
                           {0, inner.bottom, src.width, src.height},
                           {0, 0, inner.left, src.height},
                           {inner.right, 0, src.width, src.height}}) {
    copyPlane(src.crop(edge), dst.crop(edge));
  }
}

}  // namespace lowlux::gloaming
