/*
 * Finds the noise variance of a frame, from a table or by measuring. A measurement smooths the
 * luma, looks for windows where the smoothed plane is flat, and counts there how far pixels lie
 * from their mean, one histogram for each band of brightness. The mean square of each histogram is
 * the band's level, and bands with enough samples are weighted into the overall level.
 */
#include "gloaming/control/analysis/noise_level.h"

#include <array>
#include <vector>

#include "gloaming/control/params.h"
#include "gloaming/denoise/filters/local_filters.h"

namespace lowlux::gloaming {
namespace {

// By denoise level. The levels from 7 on are a second series, which starts below the first's end.
constexpr float kNoiseLevels[] = {0, 10, 20, 30, 45, 70, 100, 70, 95, 125, 160};
// Applies to measured levels only; the table may give less.
constexpr float kLeastMeasuredLevel = 15;
constexpr int kBrightnessBands = 8;

constexpr int kWindow = 8;
// Step and side are equal, so the middles of neighbouring windows meet without overlap and no
// pixel counts twice.
constexpr int kCentre = 4;  // the side of a window's middle, and the step between windows
constexpr float kFlatVariance = 8;
constexpr i64 kLeastSamples = 1000;

// Of the residuals -255 to 255.
using ResidualHistogram = std::array<u32, 511>;

// The variance is the mean of the squares less the square of the mean. Half 100 and half 104 gives
// 4, which is flat; half 100 and half 106 gives 9, which is not.
bool isFlat(ConstPlane<u8> window) {
  int sum = 0, squares = 0;
  forEachSample([&](int value) { sum += value, squares += value * value; }, window);
  constexpr float kShare = 1.0f / (kWindow * kWindow);
  return static_cast<float>(squares) * kShare - static_cast<float>(sum * sum) * kShare * kShare <
         kFlatVariance;
}

std::vector<ResidualHistogram> countResiduals(ConstPlane<u8> luma, ConstPlane<u8> means,
                                              int bands) {
  std::vector<ResidualHistogram> histograms(bands);
  const auto count = [&](int mean, int pixel) {
    // With 8 bands, a mean of 100 and a pixel of 103 count in band 3 at index 252. The limit
    // matters when 256 does not divide evenly: with 3 bands of 85, a mean of 255 would land in
    // band 3.
    ++histograms[std::min(mean / (256 / bands), bands - 1)][mean - pixel + 255];
  };
  for (int y = 4; y + kWindow <= luma.height; y += kCentre) {
    for (int x = 1; x + kWindow <= luma.width; x += kCentre) {
      // Judged on the means, because noise in the luma itself could exceed the limit and rule out
      // the very areas to be measured.
      if (!isFlat(means.crop(Rect::at({x, y}, {kWindow, kWindow})))) continue;
      const Rect centre = Rect::at({x + kCentre / 2, y + kCentre / 2}, {kCentre, kCentre});
      forEachSample(count, means.crop(centre), luma.crop(centre));
    }
  }
  return histograms;
}

}  // namespace

float MeasureNoiseResiduals(MemoryManager* memory, ConstPlane<u8> luma, Plane<u8> means,
                            std::span<float> bandLevels, bool wide) {
  // More than 256 bands would make the band width 0, by which countResiduals divides.
  assert(!bandLevels.empty() && bandLevels.size() <= 256);
  BoxMeanParallel8(memory, luma, means, wide ? 5 : 3);
  const auto histograms = countResiduals(luma, means, static_cast<int>(bandLevels.size()));
  float weightedLevels = 0;
  i64 allSamples = 0;
  for (std::size_t band = 0; band < bandLevels.size(); ++band) {
    float squares = 0;
    i64 samples = 0;
    for (int residual = -255; residual <= 255; ++residual) {
      const i64 count = histograms[band][residual + 255];
      squares += static_cast<float>(residual * residual * count);
      samples += count;
    }
    bandLevels[band] = 0;
    if (samples < kLeastSamples) continue;
    bandLevels[band] = squares / static_cast<float>(samples);
    // For example, 2000 samples at level 20 and 6000 at level 40 give 35 overall.
    weightedLevels += bandLevels[band] * static_cast<float>(samples);
    allSamples += samples;
  }
  return allSamples > 0 ? weightedLevels / static_cast<float>(allSamples) : 0;
}

float EstimateNoiseLevel(MemoryManager* memory, ConstPlane<u8> luma, std::span<float> bandLevels,
                         bool wide) {
  OwnedPlane<u8> means(memory, luma.size());
  const float overall = MeasureNoiseResiduals(memory, luma, means, bandLevels, wide);
  // If no band had enough samples, the overall level is 0 too and the bands stay at 0.
  std::ranges::replace_if(
      bandLevels, [](float level) { return level < 0.0001; }, overall);
  return overall;
}

float noiseLevelFor(MemoryManager* memory, const ImageRecord& reference, int denoiseLevel) {
  if (denoiseLevel >= 0) return kNoiseLevels[std::min(denoiseLevel, 10)];
  if (isP010(reference.u32Format)) return kNoiseLevels[kDefaultDenoiseLevel];
  // Needs no initial values, as the measurement writes each band, if only with 0.
  std::array<float, kBrightnessBands> bandLevels;
  return std::max(EstimateNoiseLevel(memory, lumaOf(reference), bandLevels, false),
                  kLeastMeasuredLevel);
}

}  // namespace lowlux::gloaming
