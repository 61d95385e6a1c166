/*
 * Averages each pixel with its neighbours, which weigh less the more their guide values differ
 * from the centre's, using a table of weights for the 256 possible differences.
 */
#include "gloaming/denoise/filters/range_kernel_filter.h"

#include <array>

#include "base/owned_plane.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

using WeightByDifference = std::array<float, 256>;

WeightByDifference weightsFor(float rangeFactor) {
  WeightByDifference weights;
  // Stays out of the loop: a strength of 0 makes rangeFactor minus infinity, and 0 times that is
  // not a number. At strength 50 the factor is -100, so a difference of 10 weighs about 0.61 and
  // one of 26 nothing.
  weights[0] = 1;
  for (int i = 1; i < 256; ++i) {
    const float difference = static_cast<float>(i) / 255;
    const float nearness = difference * difference * rangeFactor + 1;
    weights[i] = std::clamp(nearness * nearness * nearness, 0.f, 1.f);
  }
  return weights;
}

}  // namespace

void RangeKernelRows(ConstPlane<u8> guide, ConstPlane<u8> values, Plane<u8> dst,
                     const RangeKernel& kernel, Range rows) {
  const WeightByDifference weights = weightsFor(kernel.rangeFactor);
  for (int y = rows.begin; y < rows.end; ++y) {
    for (int x = 0; x < dst.width; ++x) {
      const u8 centre = guide.at(x, y);
      const Rect window = clippedTo(squareAround({x, y}, kernel.radius), values.size());
      float sum = kernel.centreWeight * centre;
      // The loop below meets the centre again at weight 1, so the total stays above 0.
      float total = kernel.centreWeight;
      forEachSample(
          [&](u8 value, u8 guiding) {
            const float weight = weights[absoluteDifference(guiding, centre)];
            sum = static_cast<float>(sum + double{weight} * value);
            total += weight;
          },
          values.crop(window), guide.crop(window));
      dst.at(x, y) = truncateTo<u8>(sum / total + 0.5);
    }
  }
}

void RangeKernelFilter(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, float strength) {
  const RangeKernel kernel{.centreWeight = 10, .rangeFactor = -5000 / strength, .radius = 3};
  // A band reads up to 3 rows of its neighbours, so with `dst` equal to `src` nothing may be
  // written there before all bands are done.
  OwnedPlane<u8> filtered(memory, dst.size());
  forBands({0, dst.height}, [&](Range rows) { RangeKernelRows(src, src, filtered, kernel, rows); });
  copyPlane(filtered, dst);
}

}  // namespace lowlux::gloaming
