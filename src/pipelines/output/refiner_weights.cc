/*
 * Works out, on a grid of every fourth pixel, how strongly contrast may be pushed at each place,
 * and expresses that strength as a line in the luma. The grid's luma and its lowest and highest
 * colour channels come first. The two channel maps then cap the weights that the edge mask asks
 * for. Last, a guided filter fits those weights to the luma, and the window means of its
 * coefficients become integers for use at full size.
 */
#include "pipelines/output/refiner_weights.h"

#include <array>
#include <vector>

#include "imagelib/filters/guided_filter.h"
#include "kernels/min_max_filter.h"
#include "kernels/window_sums.h"
#include "pipelines/output/refiner_colour.h"

namespace lowlux {
namespace {

constexpr int kSmallestFitRadius = 50;
constexpr float kFlatVariance = 10;

// Luma column 4 * x and row 4 * y share their chroma with pair 2 * x of chroma row 2 * y, because
// chroma has half the resolution each way.
void sampleMapRow(const ImageRecord& picture, RefineMaps& maps, int y) {
  const u8* luma = lumaOf(picture).row(4 * y);
  const u8* chroma = chromaOf(picture).row(2 * y);
  u8* sampled = maps.luma.row(y);
  u8* lowest = maps.lowest.row(y);
  u8* highest = maps.highest.row(y);
  const ChromaOrder order(picture);
  const int width = maps.luma.width;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    const Rgb colour = refinerRgb<1>(luma[4 * x], order(loadPair(chroma, 2 * x)));
    sampled[x] = luma[4 * x];
    lowest[x] = static_cast<u8>(colour.lowest());
    highest[x] = static_cast<u8>(colour.highest());
  }
}

// The highest weight for each level of the maps.
struct WeightLimits {
  std::array<u8, 256> byHighest, byLowest;
};

// With gain 40 and threshold 128, level 228 has 27 levels of room to white and lies 100 beyond the
// threshold, so 100 * 27 / 100 = 27 is allowed and the weight is 135. On the near side of the
// threshold the gain alone decides. The result has to fit a byte, so the gain may be at most 51.
WeightLimits weightLimits(const RefinerSettings& settings) {
  const auto limit = [&](int room, int beyondThreshold, int floor) {
    const int allowed =
        beyondThreshold > 0 ? std::max(100 * room / beyondThreshold, floor) : settings.gain;
    // The floor keeps some push where no room is left, but even a floor above the gain is cut to
    // the gain.
    return static_cast<u8>(kWeightPerGain * std::min(allowed, settings.gain));
  };
  WeightLimits limits;
  for (int level = 0; level < 256; ++level) {
    limits.byHighest[level] = limit(255 - level, level - settings.threshold, settings.brightFloor);
    limits.byLowest[level] = limit(level, settings.threshold - level, settings.darkFloor);
  }
  return limits;
}

// For each of `count` positions the nearest of `sourceCount`, with both ends aligned.
std::vector<int> nearestPositions(int count, int sourceCount) {
  // Divides by count - 1, so at least two positions are needed. For 5 positions in 9 the step is
  // 2, which gives 0, 2, 4, 6 and 8.
  const float step = static_cast<float>(sourceCount - 1) / static_cast<float>(count - 1);
  std::vector<int> positions(count);
  for (int i = 0; i < count; ++i) positions[i] = roundTo<int>(double{static_cast<float>(i) * step});
  return positions;
}

// The window has to be smaller than the maps, which matters only for an extremely narrow picture.
int fitRadius(Size maps) {
  // Maps 60 high give at most 29, a window of 59. With enough width, 270 rows give 50 and 1080
  // rows give 90.
  const int widestThatFits = std::min(maps.width, maps.height) / 2 - 1;
  return std::min(std::max(maps.height / 12, kSmallestFitRadius), widestThatFits);
}

// Window means times 1024, and the last column once more.
OwnedPlane<i32> fixedPointMeans(MemoryManager* memory, ConstPlane<float> plane, int radius) {
  const Window window{radius, radius};
  const auto fixedPointMean = [mean = BoxMean<float>(window)](float sum) {
    return truncateTo<i32>(mean(sum) * 1024);
  };
  OwnedPlane<i32> means(memory, {plane.width + 1, plane.height});
  WindowSums<float, float> sums(memory, plane, window);
  for (int y = 0; y < plane.height; ++y) {
    sums.next(means.row(y), fixedPointMean);
    // Copies from the row that sums.next has just filled, so it has to follow that call.
    means.at(plane.width, y) = means.at(plane.width - 1, y);
  }
  return means;
}

}  // namespace

RefineMaps prepareRefineMaps(MemoryManager* memory, const ImageRecord& picture) {
  const Size size{picture.i32Width / 4, picture.i32Height / 4};
  RefineMaps maps{{memory, size}, {memory, size}, {memory, size}};
  parallelFor({0, size.height}, partsFor(size), [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) sampleMapRow(picture, maps, y);
  });
  // A 120th of the map's height, rounded to nearest: 750 rows give 6, and under 60 rows give 0.
  const int radius = (size.height + 60) / 120;
  // The filters read neighbouring rows, so they wait until all rows are sampled. Taking the
  // extremes of the surroundings lowers the weight next to a nearly black or nearly white sample
  // too, not just on it.
  minFilterU8(memory, maps.lowest, maps.lowest, radius);
  maxFilterU8(memory, maps.highest, maps.highest, radius);
  return maps;
}

OwnedPlane<u8> buildWeightMask(MemoryManager* memory, const RefineMaps& maps,
                               ConstPlane<u8> edgeMask, const RefinerSettings& settings) {
  const Size size = maps.luma.size();
  const WeightLimits limits = weightLimits(settings);
  const std::vector<int> maskColumns = nearestPositions(size.width, edgeMask.width);
  const std::vector<int> maskRows = nearestPositions(size.height, edgeMask.height);
  OwnedPlane<u8> weights(memory, size);
  parallelFor({0, size.height}, partsFor(size), [&](Range rows) {
    for (int y = rows.begin; y < rows.end; ++y) {
      // The stricter of the two limits counts, scaled by the edge mask: a limit of 135 under an
      // edge value of 128 gives 135 * 128 / 255 = 67. The third argument is the mask column,
      // already looked up through maskColumns.
      const auto weight = [&limits, edges = edgeMask.row(maskRows[y])](u8 low, u8 high, int x) {
        return std::min(limits.byLowest[low], limits.byHighest[high]) * edges[x] / 255;
      };
      mapRow(weights.row(y), size.width, weight, maps.lowest.row(y), maps.highest.row(y),
             maskColumns.data());
    }
  });
  return weights;
}

WeightLines fitWeightLines(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> weights) {
  const int radius = fitRadius(luma.size());
  // The luma is the guide and the weights are what is fitted. Where the luma's variance in a
  // window is far below eps, the slope tends to 0 and the line to the mean weight.
  const wicken::GuidedCoefficients fits = wicken::guidedFilterU8b.coefficients(
      memory, luma, weights, {.radius = radius, .eps = kFlatVariance});
  WeightLines lines;
  runTogether([&] { lines.slope = fixedPointMeans(memory, fits.a, radius); },
              [&] { lines.offset = fixedPointMeans(memory, fits.b, radius); });
  return lines;
}

}  // namespace lowlux
