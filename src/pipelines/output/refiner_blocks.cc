#include "pipelines/output/refiner_blocks.h"

#include "pipelines/output/refiner_colour.h"
#include "pipelines/tones/spline_curve.h"

namespace lowlux {
namespace {

constexpr int kRunLength = 256;  // blocks; even, and few enough for the first-level cache
constexpr int kLevel = 256;      // colours have 8 fraction bits
constexpr int kFullStrength = 1024;

// For a divisor below 2^13 and any 32-bit n, n times this truncates to n / divisor: the excess
// outweighs the rounding of the products, and is too small to reach the next whole number.
double truncatingInverse(int divisor) { return (1 + 0x1p-40) / divisor; }

// The nearest byte to a value with 8 fraction bits.
u16 levelOf(int value) { return clampTo<u8>((value + kLevel / 2) >> 8); }

}  // namespace

// Neighbouring blocks of one row on their way through the steps. Each step is a loop of its own,
// so that the table look-ups do not keep the arithmetic from being vectorised.
struct BlockRefiner::Run {
  explicit Run(const ImageRecord& picture) : order(picture) {}

  ChromaOrder order;
  u8* upperLuma;
  u8* lowerLuma;
  u8* chroma;
  int count;

  std::array<i32, kRunLength> strength;
  std::array<i32, kRunLength> lumaPush;
  std::array<u16, kRunLength> r, g, b;
};

BlockRefiner::BlockRefiner(MemoryManager* memory, const RefinerSettings& settings)
    : settings_(settings), toneCurve_(memory, 256 * kLevel) {
  for (int luma = 0; luma < 256; ++luma) shares_[luma] = sharesAt(luma, settings.threshold);
  buildSplineCurve(toneCurve_, settings.brightness);
}

BlockRefiner::Shares BlockRefiner::sharesAt(int luma, int threshold) {
  constexpr int kWhole = 4096;
  constexpr int kLeastColour = 1229;      // 0.3
  constexpr int kMostExtraColour = 2253;  // 0.55
  constexpr int kExtraPerExcess = 717;    // 1.4, in 512ths
  const int excess = luma > threshold ? (luma - threshold) * kWhole / luma : 0;
  const int colour = kLeastColour + std::min(excess * kExtraPerExcess / 512, kMostExtraColour);
  const auto perStrength = [](int share) {
    return truncatingInverse(kFullStrength * kWhole / share);
  };
  return {perStrength(colour), perStrength(kWhole - colour) * ((luma - threshold) * kLevel)};
}

void BlockRefiner::refineMaskRows(ImageRecord picture, const WeightLines& lines,
                                  Range blockRows) const {
  const Plane<u8> luma = lumaOf(picture), chroma = chromaOf(picture);
  Run run(picture);
  for (int y = blockRows.begin; y < blockRows.end; ++y) {
    for (int x = 0; x < luma.width; x += 2 * kRunLength) {
      run.upperLuma = luma.row(2 * y) + x;
      run.lowerLuma = luma.row(2 * y + 1) + x;
      run.chroma = chroma.row(y) + x;
      run.count = std::min((luma.width - x) / 2, kRunLength);
      findStrengths(run, lines.slope.row(y / 2) + x / 4,
                    lines.slope.clampedRow((y + 1) / 2) + x / 4, lines.offset.row(y / 2) + x / 4);
      pushColours(run);
      applyToneCurve(run);
      writeBlocks(run);
    }
  }
}

// Two blocks share a line. Slopes are interpolated between rows, offsets between columns.
void BlockRefiner::findStrengths(Run& run, const i32* slope, const i32* otherSlope,
                                 const i32* offset) const {
  const auto strength = [bias = kWeightPerGain * settings_.contrast](int slopes, int luma,
                                                                     int offsets) {
    const int weight = (slopes * luma + offsets + 1024) >> 11;
    return 2 * (std::max(weight, 0) + bias);
  };
  const u8* luma = run.upperLuma;
  const int pairs = run.count / 2;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int i = 0; i < pairs; ++i) {
    const int slopes = slope[i] + otherSlope[i];
    const int offsets = offset[i] + offset[i + 1];
    run.strength[2 * i] = strength(slopes, luma[4 * i], 2 * offset[i]);
    run.strength[2 * i + 1] = strength(slopes, luma[4 * i + 2], offsets);
  }
}

void BlockRefiner::pushColours(Run& run) const {
  const u8* upper = run.upperLuma;
  const u8* chroma = run.chroma;
  const ChromaOrder order = run.order;
  const int count = run.count;
  const int pivot = settings_.threshold * kLevel;

  std::array<Shares, kRunLength> shares;
  for (int i = 0; i < count; ++i) shares[i] = shares_[upper[2 * i]];

  LOWLUX_INDEPENDENT_ITERATIONS
  for (int i = 0; i < count; ++i) {
    const double strength = run.strength[i];
    const auto pushed = [pivot, factor = strength * shares[i].colour](int channel) {
      return clampTo<u16>(channel + static_cast<int>((channel - pivot) * factor));
    };
    const Rgb colour = refinerRgb<kLevel>(loadPair(upper, i).even, order(loadPair(chroma, i)));
    run.r[i] = pushed(colour.r);
    run.g[i] = pushed(colour.g);
    run.b[i] = pushed(colour.b);
    run.lumaPush[i] = static_cast<int>(strength * shares[i].luma);
  }
}

void BlockRefiner::applyToneCurve(Run& run) const {
  const u16* curve = toneCurve_.data();
  for (int i = 0; i < run.count; ++i) {
    run.r[i] = curve[run.r[i]];
    run.g[i] = curve[run.g[i]];
    run.b[i] = curve[run.b[i]];
  }
}

// Back to full-range BT.601, with coefficients in 4096ths.
void BlockRefiner::writeBlocks(const Run& run) {
  u8* upper = run.upperLuma;
  u8* lower = run.lowerLuma;
  u8* chroma = run.chroma;
  const ChromaOrder order = run.order;
  const int count = run.count;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int i = 0; i < count; ++i) {
    const int r = run.r[i], g = run.g[i], b = run.b[i];
    const int y = run.lumaPush[i] + ((1225 * r + 2404 * g + 467 * b + 2048) >> 12);
    const u16 u = levelOf(128 * kLevel + (-691 * r - 1357 * g + 2048 * b + 2048) / 4096);
    const u16 v = levelOf(128 * kLevel + (2048 * r - 1715 * g - 333 * b + 2048) / 4096);
    const BytePair pair = order({u, v});
    storePair(chroma, i, pair.even, pair.odd);

    const BytePair top = loadPair(upper, i), bottom = loadPair(lower, i);
    const auto following = [y, first = top.even, stretch = kFullStrength + run.strength[i]](int p) {
      return levelOf(y + (p - first) * stretch / (kFullStrength / kLevel));
    };
    storePair(upper, i, levelOf(y), following(top.odd));
    storePair(lower, i, following(bottom.even), following(bottom.odd));
  }
}

}  // namespace lowlux
