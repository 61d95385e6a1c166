/*
 * Brings the luminance into 12 bits, fits its mean, and then makes local changes that depend on
 * the pipeline. Compression has to precede the clamp, which would cut off the detail above white,
 * and the gamma fit has to follow it, since it indexes a histogram by level. The local changes
 * come last and may move the mean off its target again.
 */
#include "pipelines/tones/tone_mapping.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/log.h"
#include "base/map_in_parts.h"
#include "base/plane_extremes.h"
#include "core/fusion/frame_blend.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/masks/distance_morph.h"
#include "pipelines/tones/highlight_compression.h"
#include "pipelines/tones/highlight_gamma.h"
#include "pipelines/tones/luminance_targets.h"
#include "pipelines/tones/spline_curve.h"

namespace lowlux {
namespace {

constexpr int kHighlightLuma = 192;

constexpr int kStrongColour = 225;
constexpr int kLightGrowth = 8;
constexpr int kLightBlur = 24;
constexpr double kLightDarkening = 0.15;

constexpr int kPersonLift = 20;

// Half, because targetMeanLuma adds two of these mixes for a sample, and their weights must total
// 1.
float halfOfMix(float from, float to, float share) {
  share = std::clamp(share, 0.0f, 1.0f);
  return 0.5f * (share * to + (1 - share) * from);
}

u16 darkened(u16 level, u8 nearness) {
  // Skips the power, whose truncated result could fall a level short even at an exponent of 1. At
  // nearness 255 the exponent is 1.15, and level 2048 drops to 1845.
  if (nearness == 0) return level;
  const float exponent = static_cast<float>(1 + kLightDarkening * nearness / 255);
  const double power = std::pow(double{level / float{kWhite12}}, double{exponent});
  return truncateTo<u16>(static_cast<float>(power) * kWhite12);
}

void liftPerson(ConstPlane<u8> personWeight, Plane<u16> luma) {
  std::array<u16, kWhite12 + 1> curve;
  buildSplineCurve(curve, kPersonLift);
  // A weight of 0 keeps the level and kFullWeight takes the curve's; the cap stops larger weights
  // from going beyond the curve. Levels are indices here, so they must lie in 0..4095.
  const auto lifted = [&](int level, int weight) {
    return level + (curve[level] - level) * std::min(weight, kFullWeight) / kFullWeight;
  };
  mapSamples(luma, lifted, luma, personWeight);
}

}  // namespace

double targetMeanLuma(ConstPlane<u8> referenceLuma, ConstPlane<u8> lumaBelow) {
  double sum = 0;
  const auto add = [&sum](u8 reference, u8 below) {
    if (below >= kHighlightLuma) {
      sum += kHighlightLuma / 255.0f;
      return;
    }
    // The first share below rises from 0 to 1 between lumas of about 32 and 64 in `below`, the
    // second between about 46 and 92 in `reference`. With reference 128 and below 48 they are 0.51
    // and 1, and the sample adds 0.172 + 0.094 = 0.266.
    const float bright = reference / 255.0f;
    const float dark = below / 255.0f;
    // Two opinions on where the shadows end, one from each frame.
    sum += halfOfMix(bright, dark, 8 * (dark - 0.125f));
    sum += halfOfMix(bright, dark, (bright - 0.18f) / 0.18f);
  };
  forEachSample(add, referenceLuma, lumaBelow);
  return sum / referenceLuma.size().area();
}

void darkenColourHighlights(MemoryManager* memory, const Frame& darkest, Plane<u16> luma) {
  const auto isStrong = [](u8 r, u8 g, u8 b) {
    return std::max({r, g, b}) >= kStrongColour ? 255 : 0;
  };
  OwnedPlane<u8> lights =
      mappedPlane<u8>(memory, isStrong, darkest.colourR, darkest.colourG, darkest.colourB);
  if (highestSample(lights) == 0) return;
  wicken::growMask(lights, kLightGrowth);
  wicken::gaussianBlurU8(memory, lights, kLightBlur);
  mapInParts(luma, darkened, luma, lights);
}

OwnedPlane<u16> toneMapLuma(const Capture& capture, OwnedPlane<i32> luma, double targetMean) {
  printLine("DstLum= %g", targetMean);
  // Must be read before compressHighlights, which works in place and can remove the very overshoot
  // that the person's lift depends on.
  const bool overshoots = highestSample(luma) > kWhite12;
  if (overshoots) compressHighlights(capture.memory, luma, capture.traits);
  OwnedPlane<u16> toned = mappedPlane<u16>(
      capture.memory, [](i32 level) { return std::clamp(level, 0, kWhite12); }, luma);

  fitHighlightGamma(toned, static_cast<float>(targetMean * kWhite12), capture.traits);
  if (capture.traits.road.darkensColourHighlights) {
    darkenColourHighlights(capture.memory, capture.frames.front(), toned);
  }
  if (capture.traits.road.liftsPerson && overshoots && capture.hasPerson() && capture.isBurst()) {
    liftPerson(capture.personWeight, toned);
  }
  return toned;
}

// Maps a copy: a stage that runs beside others may have to start again.
void mapTones(Capture& capture) {
  capture.tonedLuma = toneMapLuma(capture, clonePlane(capture.memory, capture.exposedLuma.view()),
                                  capture.targetMean);
}

}  // namespace lowlux
