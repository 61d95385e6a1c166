/*
 * Builds the weights in two stages. A plane a quarter as wide and high as the frame starts at the
 * neutral weight, and the corner ramp may then overwrite it with values that grow with the
 * distance from the centre. The dark-region boost comes last because it multiplies whatever weight
 * it finds, so the two gains compound.
 */
#include "gloaming/control/finish/luma_weight_map.h"

#include <cstdlib>

#include "gloaming/control/burst.h"
#include "gloaming/denoise/filters/range_kernels.h"
#include "gloaming/denoise/resample/block_resample.h"

namespace lowlux::gloaming {
namespace {

constexpr int kBrightestBoosted = 150;

void rampTowardsCorners(Plane<u8> weights, int quarters) {
  const Point<int> centre{weights.width / 2, weights.height / 2};
  const int toCorner = centre.x + centre.y;
  // A plane of one sample has its centre at 0, 0 and would divide by zero below.
  if (toCorner == 0) return;
  for (int y = 0; y < weights.height; ++y) {
    for (int x = 0; x < weights.width; ++x) {
      const i64 distance = std::abs(x - centre.x) + std::abs(y - centre.y);
      // The corner at 0, 0 lies exactly `toCorner` away and gains 16 x `quarters`: with `quarters`
      // 2 it gets 64 + 32 = 96.
      weights.at(x, y) = clampTo<u8>(kNeutralWeight + 16 * distance * quarters / toCorner);
    }
  }
}

}  // namespace

OwnedPlane<u8> makeLumaWeightMap(MemoryManager* memory, const GloamingParams& params,
                                 const ImageRecord& image) {
  OwnedPlane<u8> weights(memory, quarterOf(sizeOf(image)), kNeutralWeight);
  if (params.cornerWeightRamp > 0) rampTowardsCorners(weights, params.cornerWeightRamp);
  if (params.darkRegionBoost > 0) {
    OwnedPlane<u8> quarterLuma(memory, weights.size());
    if (isP010(image.u32Format)) {
      Downscale4x4Parallel(planeOf<u16>(image, 0), quarterLuma, 1);
    } else {
      Downscale4x4ParallelB(lumaOf(image), quarterLuma, 1);
    }
    LumaWeightMapFinish(quarterLuma, weights, params.darkRegionBoost,
                        params.darkRegionThresholdStep);
  }
  return weights;
}

void LumaWeightMapFinish(ConstPlane<u8> quarterLuma, Plane<u8> weights, int boost,
                         int thresholdStep) {
  const float fullGain = static_cast<float>(boost) * 0.25f + 1;
  const float threshold = static_cast<float>(thresholdStep) * 10 + 16;
  const auto boosted = [=](u8 weight, u8 luma) {
    if (luma > kBrightestBoosted) return weight;
    // With `boost` 2 and `thresholdStep` 3, gain is 1.5 up to luma 46; at 98 `faded` is 52 / 104 =
    // 0.5, the gain 1.25, and 64 becomes 80. A threshold of 150 or more never reaches the
    // division.
    const float faded = luma > threshold ? (luma - threshold) / (kBrightestBoosted - threshold) : 0;
    return truncateTo<u8>((faded + fullGain * (1 - faded)) * weight);
  };
  mapSamples(weights, boosted, weights, quarterLuma);
}

}  // namespace lowlux::gloaming
