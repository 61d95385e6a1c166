/*
 * Turns the toned luma into the final 8-bit fusedLuma and makes the edgeMask beside it. Detail is
 * amplified against a smoothed base layer, the shadow gain is applied, a person's tones are
 * restored where the traits ask for it, and dithering ends the work in Q8. The edge mask is taken
 * either before the person's tones and the dithering or from the finished luma. The capture needs
 * its tonedLuma and the frames' weight maps beforehand.
 */
#include "pipelines/luma/luma_stage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "base/minimal_standard_random.h"
#include "base/parallel.h"
#include "imagelib/filters/box_filter.h"
#include "pipelines/faces/face_tones.h"
#include "pipelines/luma/edge_mask.h"
#include "pipelines/luma/recursive_smoother.h"
#include "pipelines/luma/shadow_gain.h"

namespace lowlux {
namespace {

// The base layer is smoothed in 10 bits. Differences up to the tolerance count as none; beyond it
// likeness falls off as a Gaussian.
constexpr int kBaseTolerance = 15;
constexpr float kBaseSigma = 140;
constexpr float kBaseStrength = 0.95f;

constexpr int kChosenWeight = 112;  // from this weight on, a frame counts as chosen
constexpr int kDetailGainRadius = 32;

OwnedPlane<i32> baseLayerQ2(MemoryManager* memory, ConstPlane<u16> lumaQ4) {
  // Two 10-bit values differ by at most 1023. The tolerance is added on top, and the lookup limits
  // anything larger to the last entry.
  constexpr int kLargestDifference = kBaseTolerance + 1023;
  std::array<float, kLargestDifference + 1> table;
  for (int difference = 0; difference <= kLargestDifference; ++difference) {
    const int excess = std::max(difference - kBaseTolerance, 0);
    // A difference of 155 exceeds the tolerance by 140, one sigma, and gives exp(-0.5) = 0.61.
    const float exponent = -(excess * excess) / (2 * kBaseSigma * kBaseSigma);
    table[difference] = static_cast<float>(std::exp(double{exponent}));
  }
  const auto likeness = [table = table.data()](i32 a, i32 b) {
    return table[std::min(std::abs(a - b), int{kLargestDifference})];
  };

  auto base = mappedPlane<i32>(
      memory, [](u16 luma) { return luma >> 2; }, lumaQ4);
  RecursiveSmoother(memory, likeness, kBaseStrength).recursiveSmootherRun(base);
  return base;
}

// In thousandths. The darker the frame that a region was taken from, the more tone mapping has
// flattened it.
OwnedPlane<i32> detailGains(const Capture& capture) {
  const PipelineTraits::Luma& traits = capture.traits.luma;
  // The plane starts with the gain for the darkest frames, which therefore holds wherever neither
  // of the two frames below was chosen.
  OwnedPlane<i32> gains(capture.memory, capture.tonedLuma.size(), traits.darkFrameDetail);
  const auto setWhereChosen = [&](const Frame& frame, i32 gain) {
    const auto choose = [gain](i32 old, u8 weight) { return weight >= kChosenWeight ? gain : old; };
    mapSamples(gains, choose, gains, frame.weightMap);
  };
  if (const Frame* below = capture.belowReference()) {
    setWhereChosen(*below, traits.belowReferenceDetail);
  }
  // Set last, so the reference wins over the frame below it where both reach the weight. Its
  // regions get no extra detail.
  setWhereChosen(capture.reference(), 0);
  // Averaging turns the hard borders between regions into ramps, which would otherwise show as
  // jumps in contrast.
  wicken::boxFilterS32(capture.memory, gains, gains, kDetailGainRadius);
  return gains;
}

OwnedPlane<i32> lumaWithDetailQ8(const Capture& capture) {
  OwnedPlane<i32> base, gains;
  runTogether([&] { base = baseLayerQ2(capture.memory, capture.tonedLuma); },
              [&] { gains = detailGains(capture); });
  const auto enhanced = [](u16 lumaQ4, i32 baseQ2, i32 gain) {
    const i32 luma = 16 * lumaQ4;
    // The factor 64 brings the base from Q2 to Q8. With lumaQ4 = 2000, baseQ2 = 480 and gain =
    // 500, the detail is 32000 - 30720 = 1280 and the result 32000 + 640 = 32640. Samples darker
    // than the base get darker still.
    return luma + gain * (luma - 64 * baseQ2) / 1000;
  };
  return mappedPlane<i32>(capture.memory, enhanced, capture.tonedLuma, base, gains);
}

// One draw for each byte of an image of that size, the padding of its rows included.
OwnedPlane<u8> ditherNoiseJob(MemoryManager* memory, Size size) {
  constexpr int kRowAlignment = 4;
  // A width of 1001 is drawn as 1004. The surplus draws move the generator on, so leaving them out
  // would change the noise of every later row.
  OwnedPlane<u8> noise(memory, {roundUp(size.width, kRowAlignment), size.height});
  MinimalStandardRandom random;
  forEachSample([&](u8& sample) { sample = random.below<256>(); }, noise);
  return noise;
}

OwnedPlane<u8> truncated(MemoryManager* memory, ConstPlane<i32> lumaQ8) {
  return mappedPlane<u8>(
      memory, [](i32 luma) { return clampTo<u8>(luma >> 8); }, lumaQ8);
}

// Rounds up where the fraction exceeds the noise.
OwnedPlane<u8> dithered(MemoryManager* memory, ConstPlane<i32> lumaQ8, ConstPlane<u8> noise) {
  // A luma of 100.25 is 25664 in Q8. It becomes 101 for draws below 64 and 100 for the others, so
  // with even draws the mean stays 100.25. Whole levels never change.
  const auto dither = [](i32 luma, u8 draw) { return clampTo<u8>((luma + 255 - draw) >> 8); };
  return mappedPlane<u8>(memory, dither, lumaQ8, noise.crop(Rect::of(lumaQ8.size())));
}

}  // namespace

void processLuma(Capture& capture) {
  MemoryManager* const memory = capture.memory;
  OwnedPlane<i32> lumaQ8;
  OwnedPlane<u8> noise;
  // The noise depends on the size alone, so it can be drawn while the luma is still being
  // computed.
  runTogether([&] { lumaQ8 = lumaWithDetailQ8(capture); },
              [&] { noise = ditherNoiseJob(memory, capture.tonedLuma.size()); });
  applyShadowGain(memory, lumaQ8, capture.traits.luma.shadowGain);

  const auto& road = capture.traits.road;
  const ConstPlane<u8> person = capture.personWeight;
  if (road.seeksEdgesBeforeDithering) {
    // Truncating adds no noise that could pass for edges. lumaQ8 itself must keep its fractions
    // for the steps below.
    capture.edgeMask = buildEdgeMask(memory, truncated(memory, lumaQ8).view(), person);
  }
  if (road.keepsPersonsTones && capture.hasPerson()) {
    blendNeuralMaskRegion(memory, capture.reference().work, person, lumaQ8);
    // Follows the blend because it measures the face in lumaQ8 as the blend has left it.
    fitFaceToneCurve(capture.reference().work.luma, capture.faceArea, lumaQ8);
  }
  capture.fusedLuma = dithered(memory, lumaQ8, noise);
  if (!road.seeksEdgesBeforeDithering) {
    capture.edgeMask = buildEdgeMask(memory, capture.fusedLuma, person);
  }
}

}  // namespace lowlux
