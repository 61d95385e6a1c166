/*
 * Finds a black level by bisection. One pass gathers the pixels that are dark in the reference
 * into a histogram of their luminance and a sum of their lumas; each trial level is then judged
 * from the histogram alone, without going back to the planes. Too few dark pixels, or only black
 * ones, end the work before the search.
 */
#include "core/tones/black_level.h"

#include <algorithm>
#include <vector>

#include "base/plane_ops.h"

namespace lowlux {
namespace {

constexpr int kDarkLuma = 35;
constexpr int kMostBins = 30000;
constexpr int kHighestFallback = 300;

// The limits of the search.
constexpr int kReachBelowBase = 3000;
constexpr int kReachAboveHint = 2000;
constexpr int kGapBelowWhite = 1000;

struct DarkPixels {
  std::vector<u32> histogram;  // of luminance - base
  i64 count = 0;
  float lumaSum = 0;
};

DarkPixels collectDarkPixels(ConstPlane<u8> referenceLuma, ConstPlane<i16> luminance, int base) {
  DarkPixels dark;
  forEachSample(
      [&](u8 luma, int level) {
        const int bin = level - base;
        if (luma > kDarkLuma || bin < 0 || bin >= kMostBins) return;
        // Grows only as far as needed, so the last bin is that of the brightest dark pixel.
        if (bin >= std::ssize(dark.histogram)) dark.histogram.resize(bin + 1);
        ++dark.histogram[bin];
        ++dark.count;
        dark.lumaSum += luma;
      },
      referenceLuma, luminance);
  return dark;
}

// The sum of the pixels when `black` becomes 0 and `white` 1.
float stretchedSum(const std::vector<u32>& histogram, int base, int black, int white) {
  float sum = 0;
  // Levels up to `black` add nothing: with base 100 and black 160 the sum starts at bin 61. A
  // black below the base starts at bin 0.
  for (int bin = std::max(black - base + 1, 0); bin < std::ssize(histogram); ++bin) {
    sum += static_cast<float>(base + bin - black) / (white - black) * histogram[bin];
  }
  return sum;
}

}  // namespace

int luminanceStatistics(ConstPlane<u8> referenceLuma, ConstPlane<i16> luminance, int base, int hint,
                        int maxValue) {
  const DarkPixels dark = collectDarkPixels(referenceLuma, luminance, base);
  if (dark.count < luminance.size().area() / 5) return std::min(hint, kHighestFallback);

  int low = base - kReachBelowBase;
  int high = std::min(maxValue - kGapBelowWhite, hint + kReachAboveHint);
  // Every level from the brightest dark pixel on would do, and the lowest spares the rest.
  if (dark.lumaSum == 0) {
    return std::min(base + static_cast<int>(std::ssize(dark.histogram)) - 1, high);
  }

  // In units of white, like stretchedSum: 510 pixels of luma 10 want 20.
  const float wanted = dark.lumaSum / 255;
  while (high - low > 1) {
    const int middle = (low + high) / 2;
    if (stretchedSum(dark.histogram, base, middle, maxValue) < wanted) {
      high = middle;
    } else {
      low = middle;
    }
  }
  // If no level tried is bright enough, this is still base - 3000.
  return low;
}

}  // namespace lowlux
