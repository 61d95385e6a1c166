/*
 * Brightens the dark areas of a luma plane in place, by a factor that follows the blurred
 * brightness around each pixel; the factors are filtered with the luma as guide before they
 * multiply it.
 */
#include "pipelines/luma/shadow_gain.h"

#include <algorithm>

#include "base/owned_plane.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/filters/guided_filter.h"

namespace lowlux {
namespace {

constexpr int kShadowsEnd = 96;
constexpr int kSurroundingsSigma = 16;
constexpr float kUnity = 128;  // factors are filtered in this scale

OwnedPlane<float> shadowFactors(MemoryManager* memory, ConstPlane<i32> lumaQ8, double gain) {
  OwnedPlane<i32> surroundings = clonePlane(memory, lumaQ8);
  wicken::gaussianBlurS32(memory, surroundings, kSurroundingsSigma);
  const auto factor = [gain](i32 levelQ8) {
    const int depth = std::max(kShadowsEnd - levelQ8 / 256, 0);
    // With a gain of 1, surroundings at level 48 give a depth of 48 and a factor of 1.5, stored as
    // 192; from level 96 on the depth is 0 and the factor is exactly kUnity.
    return static_cast<float>(depth * gain / kShadowsEnd + 1) * kUnity;
  };
  return mappedPlane<float>(memory, factor, surroundings);
}

}  // namespace

void applyShadowGain(MemoryManager* memory, Plane<i32> lumaQ8, double gain) {
  OwnedPlane<float> factors = shadowFactors(memory, lumaQ8, gain);
  const auto guide = mappedPlane<i32>(
      memory, [](i32 luma) { return luma / 256; }, lumaQ8);
  wicken::guidedFilterF32(memory, guide, factors, factors,
                          {.radius = 8, .eps = 8, .lower = kUnity});
  const auto lifted = [](i32 luma, float factor) {
    return truncateTo<i32>(factor / kUnity * luma);
  };
  mapSamples(lumaQ8, lifted, lumaQ8, factors);
}

}  // namespace lowlux
