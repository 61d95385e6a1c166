#include "pipelines/tones/highlight_gamma.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "base/log.h"
#include "base/plane_ops.h"
#include "pipelines/tones/luminance_targets.h"

namespace lowlux {
namespace {

constexpr int kNewtonSteps = 20;
constexpr double kDamping = 0.5;
constexpr double kHighestGamma = 1.15;

// For a picture of which less than a hundredth lies above the knee.
constexpr int kSparsePart = 100;
constexpr double kLowestSparseGamma = 0.8;

using Histogram = std::array<i64, kWhite12 + 1>;
using Curve = std::array<u16, kWhite12 + 1>;

// 0 at the knee and 1 at white.
double heightAboveKnee(int level, int knee) {
  return static_cast<double>(level - knee) / (kWhite12 - knee);
}

// What the parts of the samples above the knee must add up to, with white as 1.
float wantedAboveKnee(const Histogram& histogram, Size size, float targetMean, int knee) {
  float wanted = size.height * targetMean * size.width / kWhite12;
  for (int level = 1; level <= kWhite12; ++level) {
    wanted -= static_cast<float>(std::min(level, knee) * histogram[level]) / kWhite12;
  }
  return wanted;
}

double solveGamma(const Histogram& histogram, float wanted, int knee) {
  struct Bin {
    double logHeight;
    double mass;
  };
  const double span = static_cast<double>(kWhite12 - knee) / kWhite12;
  std::vector<Bin> bins;
  for (int level = knee + 1; level <= kWhite12; ++level) {
    if (histogram[level] == 0) continue;
    bins.push_back({std::log(heightAboveKnee(level, knee)), span * histogram[level]});
  }

  double gamma = 1;
  for (int i = 0; i < kNewtonSteps; ++i) {
    double sum = 0;
    double slope = 0;
    for (const Bin& bin : bins) {
      const double term = std::exp(gamma * bin.logHeight) * bin.mass;
      sum += term;
      slope += term * span * bin.logHeight;
    }
    const double next = gamma + kDamping * (wanted - sum) / slope;
    // Nothing lies between the knee and white, or the target is out of any exponent's reach.
    if (!std::isfinite(next)) break;
    gamma = next;
  }
  return gamma;
}

// Only the samples above the knee change, so they make up for the whole picture's distance from its
// target. When they are few, such as a moon in a black sky, the smallest distance would burn them
// out.
double lowestGamma(const Histogram& histogram, Size size, const PipelineTraits::Tones& tones) {
  const i64 above = std::reduce(histogram.begin() + tones.gammaKnee + 1, histogram.end());
  return above < size.area() / kSparsePart ? kLowestSparseGamma : tones.lowestGamma;
}

Curve gammaCurve(double gamma, int knee) {
  Curve curve;
  std::iota(curve.begin(), curve.end(), 0);
  for (int level = knee + 1; level < kWhite12; ++level) {
    const double tone = std::pow(heightAboveKnee(level, knee), gamma) * (kWhite12 - knee) + knee;
    curve[level] = roundTo<u16>(tone);
  }
  return curve;
}

}  // namespace

void fitHighlightGamma(Plane<u16> luma, float targetMean, const PipelineTraits& traits) {
  Histogram histogram{};
  forEachSample([&](u16 level) { ++histogram[level]; }, luma);

  const int knee = traits.tones.gammaKnee;
  const float wanted = wantedAboveKnee(histogram, luma.size(), targetMean, knee);
  const double gamma = std::clamp(solveGamma(histogram, wanted, knee),
                                  lowestGamma(histogram, luma.size(), traits.tones), kHighestGamma);
  const Curve curve = gammaCurve(gamma, knee);
  mapSamples(
      luma, [&](u16 level) { return curve[level]; }, luma);

  if (!traits.road.printsMeanLuminance) return;
  const double sum = std::inner_product(histogram.begin(), histogram.end(), curve.begin(), i64{0});
  printLine("realLum = %g", sum / luma.size().area() / kWhite12);
}

}  // namespace lowlux
