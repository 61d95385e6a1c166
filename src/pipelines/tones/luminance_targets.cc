/*
 * Both entry points take a 12-bit copy of the fused plane, measure its black level, and then
 * rewrite the 16-bit plane in place through the same clipped line. The copy comes first because
 * the statistics and the brightness search need the samples as they were. One path only subtracts
 * the black level; the other also finds a brightness target for each place and smooths the targets
 * along the luminance.
 */
#include "pipelines/tones/luminance_targets.h"

#include <algorithm>

#include "base/log.h"
#include "base/plane_extremes.h"
#include "core/tones/black_level.h"
#include "core/tones/target_brightness.h"
#include "imagelib/filters/guided_filter.h"

namespace lowlux {
namespace {

constexpr int kLeastSearchLimit = 5500;
constexpr Size kTile{30, 25};
constexpr wicken::GuidedFilterParams<i32> kTileSmoothing{.radius = 15, .eps = 4000};

// Division rounds towards 0, so -15 to 15 all become 0. The clamp is to 16 bits, not to 0..4095,
// which keeps overshoots at both ends visible to the searches.
OwnedPlane<i16> twelveBitLuminance(MemoryManager* memory, ConstPlane<i32> fused) {
  return mappedPlane<i16>(
      memory, [](i32 value) { return clampTo<i16>(value / 16); }, fused);
}

// The line that takes `black` to 0 and `white` to `range`, cut off at both. The sample has 16 bits,
// the others 12. In doubles the quotient is the same as in integers, and vectorises.
int stretched(i32 sample, int black, int white, int range) {
  // With black 100, white 4095 and range 3995, a sample of 17600 gives (17600 - 1600) * 3995 /
  // 63920 = 1000. If white equals black, 0 over 1 replaces the division by 0.
  const double span = 16 * (static_cast<double>(white) - black);
  const double height = span == 0 ? 0 : range;
  const double value = (sample - 16.0 * black) * height / (span == 0 ? 1 : span);
  return static_cast<int>(std::max(std::min<double>(value, range), 0.0));
}

// The darkest luminance; but of undershoots below 0, the worst hundredth of the picture is ignored.
int blackLevelHint(MemoryManager* memory, ConstPlane<i16> luminance, int lowest) {
  if (lowest >= 0) return lowest;
  Buffer<i16> undershoots(memory, luminance.size().area());
  i16* end = undershoots.data();
  forEachSample(
      [&](i16 level) {
        if (level < 0) *end++ = level;
      },
      luminance);
  // For 10000 samples the index is 101, so it takes 102 undershoots to return a level below 0.
  // With fewer, nothing was written at this place and it must not be read.
  i16* const percentile = undershoots.data() + luminance.size().area() / 100 + 1;
  if (percentile >= end) return 0;
  std::nth_element(undershoots.data(), percentile, end);
  return *percentile;
}

}  // namespace

void normaliseShadowLuma(MemoryManager* memory, ConstPlane<u8> referenceLuma, Plane<i32> fused) {
  const OwnedPlane<i16> luminance = twelveBitLuminance(memory, fused);
  const int black =
      luminanceStatistics(referenceLuma, luminance, lowestSample(luminance), 0, kWhite12);
  mapSamples(
      fused, [=](i32 sample) { return stretched(sample, black, kWhite12, kWhite12 - black); },
      fused);
}

void mapLuminanceTargets(MemoryManager* memory, ConstPlane<u8> referenceLuma,
                         ConstPlane<u8> bestExposedLuma, Plane<i32> fused,
                         const PipelineTraits::Tones& tones) {
  const OwnedPlane<i16> luminance = twelveBitLuminance(memory, fused);
  const int lowest = lowestSample(luminance);
  const int hint = blackLevelHint(memory, luminance, lowest);
  const int black = luminanceStatistics(referenceLuma, luminance, lowest, hint, kWhite12);

  const int searchLimit = std::max<int>(highestSample(luminance), kLeastSearchLimit);
  BrightnessTargets targets =
      searchTargetBrightness(memory, bestExposedLuma, luminance, searchLimit, kTile);
  printLine("MaxLum = %d", targets.global);
  printLine("MinLum = %d", hint);
  printLine("Maxll = %d", searchLimit);
  wicken::guidedFilterS32(memory, luminance, targets.local, targets.local, kTileSmoothing);

  // With a share of 200, a sample at 1000 that would stretch to 1256 moves by 256 * 200 / 256, to
  // 1200. A share of 256 takes the stretched value whole.
  const auto mapped = [black, range = targets.global - black, share = tones.targetShare](
                          i32 sample, i32 target) {
    const int before = sample >> 4;
    const int change = stretched(sample, black, target, range) - before;
    return std::max(std::min(before + change * share / 256, range), 0);
  };
  mapSamples(fused, mapped, fused, targets.local);
}

}  // namespace lowlux
