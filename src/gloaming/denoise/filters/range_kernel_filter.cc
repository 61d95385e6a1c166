#include "gloaming/denoise/filters/range_kernel_filter.h"

#include <array>

#include "base/owned_plane.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

constexpr int kRadius = 3;
constexpr float kExtraCentreWeight = 10;

using WeightByDifference = std::array<float, 256>;

WeightByDifference weightsFor(float strength) {
  WeightByDifference weights;
  const float falloff = -5000 / strength;
  weights[0] = 1;
  for (int i = 1; i < 256; ++i) {
    const float difference = static_cast<float>(i) / 255;
    const float nearness = difference * difference * falloff + 1;
    weights[i] = std::clamp(nearness * nearness * nearness, 0.f, 1.f);
  }
  return weights;
}

u8 meanAround(ConstPlane<u8> src, int x, int y, const WeightByDifference& weights) {
  const u8 centre = src.at(x, y);
  const Rect window = clippedTo(squareAround({x, y}, kRadius), src.size());
  float sum = kExtraCentreWeight * centre;
  float total = kExtraCentreWeight;
  forEachSample(
      [&](u8 value) {
        const float weight = weights[absoluteDifference(value, centre)];
        sum = static_cast<float>(sum + double{weight} * value);
        total += weight;
      },
      src.crop(window));
  return truncateTo<u8>(sum / total + 0.5);
}

}  // namespace

void RangeKernelFilter(MemoryManager* memory, ThreadPool* pool, ConstPlane<u8> src, Plane<u8> dst,
                       float strength) {
  const WeightByDifference weights = weightsFor(strength);
  const OwnedPlane<u8> filtered(memory, dst.size());
  forRows(pool, dst.height, [&](int y) {
    for (int x = 0; x < dst.width; ++x) filtered.at(x, y) = meanAround(src, x, y, weights);
  });
  copyPlane(filtered, dst);
}

}  // namespace lowlux::gloaming
