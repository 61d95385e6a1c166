/*
 * Fuses the frames' luma twice with the same weights: once in full and mapped to luminance
 * targets, once with the highlights capped. The second result then replaces the first where that
 * is dark. The weights have to be final before their pyramids are built, since both fusions only
 * read them and run at the same time as the search for the target mean. The blend needs both
 * results and comes last.
 */
#include "pipelines/tones/exposure_fusion.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "base/map_in_parts.h"
#include "core/fusion/pyramid_fusion.h"
#include "core/tones/target_brightness.h"
#include "pipelines/masks/ghost_regions.h"
#include "pipelines/tones/luminance_targets.h"
#include "pipelines/tones/tone_mapping.h"

namespace lowlux {
namespace {

constexpr int kWhite16 = 65535;
// Level 120 of 8 bits on the 16-bit scale.
constexpr int kShadowCap = 120 * 256;

// In 12 bits: what counts as dark, and where the shadow fusion has faded out.
constexpr int kDarkLevel = 880;
constexpr float kShadowsEnd = 800;
constexpr int kLeastDarkPart = 15;

// The ghost regions of the frame below the reference. That frame is too dark to fill them as it is,
// so a brightened copy takes them over, as one more input of the fusions.
struct GhostFill {
  OwnedPlane<u8> regions;
  OwnedPlane<u8> remainingWeight;  // the frame's own, without the regions
  OwnedPlane<i32> luma;
};

// Raises each level, as a part of white, to the exponent and returns it in 16 bits. An exponent of
// 0.5 takes a quarter of white to half of it; one above 1 would darken. Levels must lie in 0 ..
// kWhite12, because they index the table directly.
OwnedPlane<i32> brightened(MemoryManager* memory, ConstPlane<i16> lumaQ4, float exponent) {
  std::array<i32, kWhite12 + 1> curve;
  for (int level = 0; level <= kWhite12; ++level) {
    const double power = std::pow(double{level / float{kWhite12}}, double{exponent});
    curve[level] = truncateTo<i32>(static_cast<float>(power) * kWhite16);
  }
  return mappedPlane<i32>(
      memory, [&](i16 level) { return curve[level]; }, lumaQ4);
}

// Gives every ghost region to its owner, and those of the frame below the reference to the fill.
std::optional<GhostFill> adjustFusionWeights(Capture& capture) {
  // Comes first, as the fill's planes are derived from the adjusted weights and the region owners.
  adjustWeightsByGhostMaps(capture, &Frame::weightMap);
  const Frame* frame = capture.belowReference();
  if (!frame) return std::nullopt;
  const auto owns = [index = capture.refIndex - 1](u8 owner) { return owner == index ? 255 : 0; };
  const auto outside = [](u8 weight, u8 region) { return region ? 0 : weight; };
  GhostFill fill;
  fill.regions = mappedPlane<u8>(capture.memory, owns, capture.regionOwner);
  // Inside a region the frame drops to 0 while the fill has 255, so the fill takes its place
  // there. Elsewhere the fill has 0 and the frame keeps its weight.
  fill.remainingWeight = mappedPlane<u8>(capture.memory, outside, frame->weightMap, fill.regions);
  fill.luma = brightened(capture.memory, frame->work.lumaQ4, capture.traits.tones.fillExponent);
  return fill;
}

// The order has to match the inputs of fuseFrames: the frames as they stand in the capture, then
// the fill.
Pyramids<i32> weightPyramids(const Capture& capture, const std::optional<GhostFill>& fill) {
  std::vector<ConstPlane<u8>> weights;
  for (const Frame& frame : capture.frames) weights.push_back(frame.weightMap);
  if (fill) {
    // Swaps only the entry in this list. The frame's own weightMap keeps its 255 in the regions.
    weights[capture.refIndex - 1] = fill->remainingWeight;
    weights.push_back(fill->regions);
  }
  return {capture.memory, weights, pyramidDepth(capture.workSize())};
}

// The frames enter in 16 bits and no brighter than `cap`; the fill is never capped.
OwnedPlane<i32> fuseFrames(const Capture& capture, const std::optional<GhostFill>& fill,
                           const Pyramids<i32>& weights, int cap) {
  // Each 12-bit level goes to the middle of its 16 steps. White, 4095, becomes 65528, so a cap of
  // kWhite16 changes nothing. With kShadowCap, 1919 still gives 30712, but 1920 would give 30728
  // and is held at 30720.
  const auto widened = [cap](i16 level) { return std::min(16 * level + 8, cap); };
  std::vector<OwnedPlane<i32>> lumas;
  for (const Frame& frame : capture.frames) {
    lumas.push_back(mappedPlane<i32>(capture.memory, widened, frame.work.lumaQ4));
  }
  std::vector<ConstPlane<i32>> inputs(lumas.begin(), lumas.end());
  if (fill) inputs.push_back(fill->luma);
  return fusePyramid<i32>(capture.memory, inputs, weights);
}

// Uses the whole weight maps, not remainingWeight; the regions and the luma of the frame below the
// reference are handed over separately.
OwnedPlane<u8> bestExposedLuma(const Capture& capture, const std::optional<GhostFill>& fill) {
  std::vector<ConstPlane<u8>> weights, lumas;
  for (const Frame& frame : capture.frames) {
    weights.push_back(frame.weightMap);
    lumas.push_back(frame.work.luma);
  }
  std::optional<HandedDownRegions> handedDown;
  if (fill) handedDown = {fill->regions, capture.belowReference()->work.luma};
  return buildBestExposedLuma(capture.memory, weights, lumas, handedDown);
}

OwnedPlane<i32> fuseShadowPyramid(const Capture& capture, const std::optional<GhostFill>& fill,
                                  const Pyramids<i32>& weights) {
  OwnedPlane<i32> fused = fuseFrames(capture, fill, weights, kShadowCap);
  normaliseShadowLuma(capture.memory, capture.reference().work.luma, fused);
  return fused;
}

OwnedPlane<i32> fuseLumaPyramid(const Capture& capture, const std::optional<GhostFill>& fill,
                                const Pyramids<i32>& weights) {
  OwnedPlane<i32> fused = fuseFrames(capture, fill, weights, kWhite16);
  mapLuminanceTargets(capture.memory, capture.reference().work.luma,
                      bestExposedLuma(capture, fill).view(), fused, capture.traits.tones);
  return fused;
}

}  // namespace

void blendShadows(ConstPlane<i32> shadows, Plane<i32> luma) {
  // The sums run over the whole picture and can outgrow 32 bits.
  i64 count = 0, lumaSum = 0, shadowSum = 0;
  const auto addIfDark = [&](i32 level, i32 shadow) {
    const int dark = level <= kDarkLevel;
    // Multiplying by 0 or 1 leaves samples out of the sums without a branch.
    count += dark;
    lumaSum += dark * level;
    shadowSum += dark * shadow;
  };
  forEachSample(addIfDark, luma, shadows);
  // A shadow sum of 0 would leave nothing to divide by.
  if (count < luma.size().area() / kLeastDarkPart || shadowSum == 0) return;

  // Gives the shadows the same mean as the luma over the dark samples. It is settled before the
  // luma is overwritten, as it depends on the old levels.
  const float gain = static_cast<float>(lumaSum) / static_cast<float>(shadowSum);
  const auto blended = [gain](i32 level, i32 shadow) {
    // The square of level / 800, so the shadows fade out smoothly and are gone from 800 up. Level
    // 400 keeps 0.25: with a gain of 0.5 and a shadow of 1000, the result is 0.25 * 400 + 0.75 *
    // 500 = 475.
    const float kept = std::min(level / kShadowsEnd * level / kShadowsEnd, 1.0f);
    return truncateTo<i32>(kept * level + (1 - kept) * std::trunc(gain * shadow) + 0.5);
  };
  mapInParts(luma, blended, luma, shadows);
}

void fuseExposures(Capture& capture) {
  const std::optional<GhostFill> fill = adjustFusionWeights(capture);
  const Pyramids<i32> weights = weightPyramids(capture, fill);
  // With refIndex 0 nothing lies below, and the first frame stands in.
  const Frame& below = capture.frames[std::max(capture.refIndex - 1, 0)];

  OwnedPlane<i32>& luma = capture.exposedLuma;
  OwnedPlane<i32> shadows;
  const auto findTargetMean = [&] {
    capture.targetMean = targetMeanLuma(capture.reference().work.luma, below.work.luma);
  };
  // Each of the three writes its own result: exposedLuma, the local shadows and targetMean.
  runTogether([&] { luma = fuseLumaPyramid(capture, fill, weights); },
              [&] { shadows = fuseShadowPyramid(capture, fill, weights); }, findTargetMean);
  blendShadows(shadows, luma);
}

}  // namespace lowlux
