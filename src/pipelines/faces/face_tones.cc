/*
 * Corrects the luma of a person after tone mapping, in Q8, where level 255 is 65280. The first
 * step blends the reference's luma in under the person's weight; the second measures the face in
 * the result and bends the whole plane by a gamma fitted to it. Run in this order, the gamma only
 * has to remove what the blend has left over. Both steps write their result back into the plane
 * they were given.
 */
#include "pipelines/faces/face_tones.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/log.h"
#include "core/fusion/frame_blend.h"
#include "core/fusion/pyramid_fusion.h"
#include "imagelib/filters/guided_filter.h"

namespace lowlux {
namespace {

constexpr int kNearlyWhiteQ4 = 242 * 16;
constexpr int kBackgroundCeiling = 224;
constexpr int kFullScaleQ8 = 65536;
constexpr float kWhiteQ8 = kFullScaleQ8 - 1;

constexpr int kTopBin = 4095;
constexpr int kSmallestFacesPerPicture = 30;
constexpr int kNewtonSteps = 5;
constexpr float kLowestGamma = 0.8f;
constexpr float kHighestGamma = 1.15f;
constexpr int kFadeStartQ8 = 40 * 256;
constexpr int kFadeLengthQ8 = 16 * 256;

bool hasLargeHighlights(ConstPlane<i16> lumaQ4) {
  int count = 0;
  forEachSample([&](i16 luma) { count += luma > kNearlyWhiteQ4; }, lumaQ4);
  return count > lumaQ4.size().area() / 4;
}

void dimBackground(MemoryManager* memory, ConstPlane<u8> guide, ConstPlane<u8> personWeight,
                   Plane<i32> lumaQ8) {
  // The weights are needed unchanged for the blend, so the filter works on a copy.
  OwnedPlane<u8> outline = clonePlane(memory, personWeight);
  wicken::guidedFilterU8(memory, guide, outline, outline, {.radius = 12, .eps = 1});
  const auto dimmed = [](i32 luma, u8 person) {
    // The ceiling rises with the person's weight: 224 at 0, (255 * 64 + 224 * 64) / 128 = 239 at
    // 64, and 255 at 128. A filtered weight above 128 would lead beyond 255, hence the second
    // limit.
    const int ceiling = (255 * person + kBackgroundCeiling * (kFullWeight - person)) / kFullWeight;
    return std::min(luma, std::min(ceiling, 255) * 256);
  };
  mapSamples(lumaQ8, dimmed, lumaQ8, outline);
}

// Q8 divided by 16 is Q4, so a bin is a sixteenth of a level. The clamp keeps luma that is
// negative or too bright inside the tables.
int binOf(i32 lumaQ8) { return std::clamp(lumaQ8 / 16, 0, kTopBin); }

float levelOf(int bin) { return static_cast<float>(bin) / kTopBin; }

float power(float level, float gamma) { return static_cast<float>(std::pow(double{level}, gamma)); }

struct FaceStatistics {
  std::vector<int> histogram = std::vector<int>(kTopBin + 1);
  float referenceSum = 0;  // in bins
  int area = 0;
};

FaceStatistics measureFace(ConstPlane<u8> referenceLuma, ConstPlane<u8> faceArea,
                           ConstPlane<i32> lumaQ8) {
  FaceStatistics face;
  const auto count = [&](u8 mask, u8 reference, i32 luma) {
    if (mask <= 128) return;
    ++face.histogram[binOf(luma)];
    // An 8-bit level times 16 is its bin, so this sum has the same unit as the histogram.
    face.referenceSum += 16 * reference;
    ++face.area;
  };
  forEachSample(count, faceArea, referenceLuma, lumaQ8);
  return face;
}

// Newton's method on  sum of level^gamma = sum of the reference's levels.
float fitGamma(const FaceStatistics& face) {
  constexpr float kLogOfE = 0.99999994f;  // in single precision
  const float target = face.referenceSum / kTopBin;
  float gamma = 1;
  for (int step = 0; step < kNewtonSteps; ++step) {
    float sum = 0;
    float slope = 0;
    // Bin 0 is left out: it adds nothing to the sum at a positive gamma, and its logarithm is not
    // finite.
    for (int bin = 1; bin <= kTopBin; ++bin) {
      if (face.histogram[bin] == 0) continue;
      const float term = face.histogram[bin] * power(levelOf(bin), gamma);
      sum += term;
      // The derivative of level^gamma by gamma is level^gamma * ln(level), so the slope reuses the
      // term. It is negative for levels below 1: a larger gamma darkens.
      slope += term * (static_cast<float>(std::log(double{levelOf(bin)})) / kLogOfE);
    }
    const float next = gamma + (target - sum) / slope;
    if (!std::isfinite(next)) break;  // A face all black or all white has no slope.
    gamma = next;
  }
  return std::clamp(gamma, kLowestGamma, kHighestGamma);
}

// before + (after - before) * (before - kFadeStartQ8) / kFadeLengthQ8, term by term.
i32 fadeIn(i32 before, i32 after) {
  if (before < kFadeStartQ8) return before;
  if (before >= kFadeStartQ8 + kFadeLengthQ8) return after;
  static_assert(2 * kFadeStartQ8 == 5 * kFadeLengthQ8);
  // The 7/2 and 5/2 are the start divided by the length, 2.5, multiplied out, which the assertion
  // guards. With before = 12288 (level 48) and after = 14336 this gives 43008 - 35840 + 6144 =
  // 13312, halfway between them.
  return 7 * before / 2 - 5 * after / 2 + (after - before) * before / kFadeLengthQ8;
}

}  // namespace

void blendNeuralMaskRegion(MemoryManager* memory, const ReducedFrame& reference,
                           ConstPlane<u8> personWeight, Plane<i32> lumaQ8) {
  // Adding 8 puts the value in the middle of its Q4 step, which spans 16 steps of Q8.
  auto referenceQ8 = mappedPlane<i32>(
      memory, [](i16 lumaQ4) { return 16 * lumaQ4 + 8; }, reference.lumaQ4);
  if (hasLargeHighlights(reference.lumaQ4)) {
    dimBackground(memory, reference.luma, personWeight, referenceQ8);
  }
  // The two weights of a pixel add up to 128. This relies on personWeight not exceeding 128, or
  // the difference would wrap around in a byte.
  const auto background = mappedPlane<u8>(
      memory, [](u8 person) { return kFullWeight - person; }, personWeight);

  const std::array<ConstPlane<i32>, 2> inputs{referenceQ8, lumaQ8};
  const std::array<ConstPlane<u8>, 2> weights{personWeight, background};
  const auto blend = fusePyramid<i32>(memory, inputs, weights, pyramidDepth(lumaQ8.size()) - 2);

  printLine("%d", kFullScaleQ8);
  const auto rescaled = [](i32 luma) {
    // A Laplacian blend can undershoot, so negative values become 0. The factor 65535 / 65536 then
    // brings a full 65536 down to 65535.
    return truncateTo<i32>(static_cast<float>(std::max(luma, 0)) / kFullScaleQ8 * kWhiteQ8 + 0.5);
  };
  mapSamples(lumaQ8, rescaled, blend);
}

void fitFaceToneCurve(ConstPlane<u8> referenceLuma, ConstPlane<u8> faceArea, Plane<i32> lumaQ8) {
  const FaceStatistics face = measureFace(referenceLuma, faceArea, lumaQ8);
  // For a plane of 1200 x 900 the limit is 36000 samples. A face without any samples also ends
  // here, before the fit.
  if (face.area < lumaQ8.size().area() / kSmallestFacesPerPicture) return;

  const float gamma = fitGamma(face);
  std::vector<i32> curve(kTopBin + 1);
  for (int bin = 0; bin <= kTopBin; ++bin) {
    // One power for each of the 4096 bins replaces one for each sample. The ends stay fixed: bin 0
    // gives 0 and bin 4095 gives 65535.
    curve[bin] = truncateTo<i32>(power(levelOf(bin), gamma) * kWhiteQ8);
  }
  mapSamples(
      lumaQ8, [curve = curve.data()](i32 luma) { return fadeIn(luma, curve[binOf(luma)]); },
      lumaQ8);
}

}  // namespace lowlux
