#include "pipelines/tones/highlight_compression.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "base/log.h"
#include "base/owned_plane.h"
#include "base/plane_extremes.h"
#include "imagelib/filters/domain_transform.h"
#include "pipelines/tones/luminance_targets.h"

namespace lowlux {
namespace {

// The smoothing that finds a pass's base. It reaches a fixed distance in pipeline A, and a part of
// the picture's shorter side in B.
struct Pass {
  float reach;
  float reachesPerSide;
  float edgeStep;
};
constexpr std::array<Pass, 4> kPasses{{{20, 17, 1500}, {12, 30, 800}, {6, 60, 400}, {3, 125, 200}}};
constexpr int kSmoothingIterations = 2;

constexpr int kMostNewtonSteps = 100;
constexpr double kDamping = 0.3;
constexpr double kTolerance = 1e-5;

// No picture needs more, but a nearly black one can hold a few samples of any height.
constexpr int kLongestTable = 1 << 14;

// The k > 0 with ln(1 + excess k) / k = room, by damped Newton steps from the given one.
double solveBend(double excess, double room, double k) {
  for (int i = 0; i < kMostNewtonSteps; ++i) {
    const double logarithm = std::log(1 + excess * k);
    const double error = logarithm / k - room;
    if (std::abs(error) < kTolerance) break;
    const double slope = excess / (k + excess * k * k) - logarithm / (k * k);
    double damping = kDamping;
    while (k - damping * error / slope <= 0) damping /= 2;
    k -= damping * error / slope;
  }
  return k;
}

// Straight up to the knee, and a logarithm from there on.
class KneeCurve {
 public:
  KneeCurve(double knee, double bend, int highestLevel)
      : knee_(knee), bend_(bend), table_(std::min(highestLevel, kLongestTable) + 1) {
    for (int level = 0; level < std::ssize(table_); ++level) table_[level] = evaluate(level);
  }

  int operator()(int level) const {
    if (level < 0) return level;
    return level < std::ssize(table_) ? table_[level] : evaluate(level);
  }

 private:
  int evaluate(int level) const {
    const double u = static_cast<double>(level) / kWhite12;
    const double bent = std::log(1 + bend_ * std::max(u - knee_, 0.0)) / bend_;
    return truncateTo<int>((std::min(u, knee_) + bent) * kWhite12);
  }

  double knee_;
  double bend_;
  std::vector<int> table_;
};

OwnedPlane<float> smoothBase(MemoryManager* memory, ConstPlane<i32> luma, const Pass& pass,
                             const PipelineTraits& traits) {
  const float reach = traits.road.fixedSmoothingReach
                          ? pass.reach
                          : std::min(luma.width, luma.height) / pass.reachesPerSide;
  OwnedPlane<float> base = mappedPlane<float>(memory, std::identity(), luma);
  wicken::domainTransformFilter(memory, base, base, kSmoothingIterations, reach, pass.edgeStep);
  return base;
}

void bendBase(ConstPlane<float> base, const KneeCurve& curve, Plane<i32> luma) {
  const auto bent = [&curve](i32 level, float smooth) {
    const float detail = level - smooth;
    return truncateTo<i32>(detail + curve(truncateTo<int>(smooth)));
  };
  mapSamples(luma, bent, luma, base);
}

}  // namespace

void compressHighlights(MemoryManager* memory, Plane<i32> luma, const PipelineTraits& traits) {
  const PipelineTraits::Tones& tones = traits.tones;
  double bend = 1;
  for (int pass = 0; pass < std::ssize(kPasses); ++pass) {
    // No base is higher than the samples that it smooths.
    if (highestSample(luma) < tones.compressAbove * kWhite12) return;
    const OwnedPlane<float> base = smoothBase(memory, luma, kPasses[pass], traits);
    const float highest = highestSample(base);
    const float peak = highest / kWhite12;
    if (peak < tones.compressAbove) continue;

    bend = solveBend(peak - tones.compressionKnee, tones.compressionSpan, bend);
    const KneeCurve curve(tones.compressionKnee, bend, truncateTo<int>(highest));
    printLine("n%d= %g", pass, bend);
    printLine("%d", curve(truncateTo<int>(highest)));
    bendBase(base, curve, luma);
  }
}

}  // namespace lowlux
