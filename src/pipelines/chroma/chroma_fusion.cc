/*
 * Turns the 12-bit chroma of several frames into one plane of bytes. The frames are blended twice
 * with the same weights, once through the pyramid and once by the finest weights alone; guided
 * filters then paint the second blend's colours onto the first one's edges. A light smoothing
 * follows, and the dithering comes last, so that no filter can blur its noise.
 */
#include "pipelines/chroma/chroma_fusion.h"

#include <functional>

#include "base/minimal_standard_random.h"
#include "imagelib/filters/guided_filter.h"

namespace lowlux {
namespace {

constexpr float kTransferEps = 16;
constexpr int kTransferParts = 2;
constexpr wicken::GuidedFilterParams<i16> kSmoothing{.radius = 4, .eps = 50};

constexpr int kStepsPerLevel = 16;
constexpr int kTopLevel = 255;

// Paints `colours` onto the edges of `structure`; the second round adds what the first one missed.
OwnedPlane<i16> transferColours(MemoryManager* memory, ConstPlane<i16> colours,
                                ConstPlane<i16> structure, std::span<const int> radii) {
  OwnedPlane<i16> painted(memory, colours.size(), 0);
  for (const int radius : radii) {
    // In the first round nothing is painted yet, so all the colours are missing. Later rounds
    // filter only the remaining error.
    auto missing = mappedPlane<i16>(memory, std::minus(), colours, painted);
    wicken::guidedFilterS16a(memory, structure, missing, missing,
                             {.radius = radius, .eps = kTransferEps, .parts = kTransferParts});
    mapSamples(
        painted, [](i16 a, i16 b) { return clampTo<i16>(a + b); }, painted, missing);
  }
  return painted;
}

// roundsUp(value) draws the next noise. The top level cannot round up and draws none.
OwnedPlane<u8> dither(MemoryManager* memory, ConstPlane<i16> chroma, int bias, auto roundsUp) {
  OwnedPlane<u8> bytes(memory, chroma.size());
  const auto toByte = [&](i16 sample, u8& byte) {
    const int value = sample + bias;
    const int level = value / kStepsPerLevel;
    // All samples draw from one generator, so a skipped draw shifts the noise of those after it.
    // The clamp catches samples out of range.
    byte = clampTo<u8>(level == kTopLevel ? level : level + roundsUp(value));
  };
  forEachSample(toByte, chroma, bytes);
  return bytes;
}

}  // namespace

OwnedPlane<u8> fuseChromaChannel(MemoryManager* memory, std::span<const ConstPlane<i16>> frames,
                                 const Pyramids<i16>& weights, const PipelineTraits& traits) {
  const OwnedPlane<i16> blend = fusePyramid<i16>(memory, frames, weights);
  OwnedPlane<i16> mean(memory, blend.size());
  pyramidBlendLevels<i16>(memory, frames, weights.level(0), mean);
  OwnedPlane<i16> fused = transferColours(memory, mean, blend, traits.chroma.transferRadii);
  wicken::guidedFilterS16b(memory, fused, fused, fused, kSmoothing);
  return ditherChroma(memory, fused, traits);
}

OwnedPlane<u8> ditherChroma(MemoryManager* memory, ConstPlane<i16> chroma,
                            const PipelineTraits& traits) {
  MinimalStandardRandom random;
  if (traits.road.dithersChromaUpward) {
    constexpr int kFractionMask = kStepsPerLevel - 1;
    constexpr int kHeadStart = 7;
    return dither(memory, chroma, 0, [&](int value) {
      // A sample of 200 is level 12 with a fraction of 8. Draws of 0 to 14 are below 8 + 7, so it
      // becomes 13 in 15 of 16 cases; from a fraction of 9 on it always rounds up.
      return static_cast<int>(random.next() & kFractionMask) < (value & kFractionMask) + kHeadStart;
    });
  }
  // The bias of half a level is added first: 204 becomes 212, which is level 13 with a remainder
  // of 4, so it becomes 14 in 4 of 16 cases.
  return dither(memory, chroma, kStepsPerLevel / 2, [&](int value) {
    return static_cast<int>(random.below<kStepsPerLevel>()) < value % kStepsPerLevel;
  });
}

}  // namespace lowlux
