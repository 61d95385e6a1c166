/*
 * Finds the motion between two frames by consensus. Sampler draws five well-spread pairs, fit
 * turns them into a model, and estimateMotionModel counts how many of all pairs agree with each
 * plausible model. Each improvement lowers the number of draws still thought necessary, and the
 * winner's inliers then give the final fit. The random state belongs to the Sampler of one call
 * and starts from a constant, so nothing carries over between calls.
 */
#include "core/motion/motion_estimation.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "base/numbers.h"
#include "core/motion/motion_fit.h"

namespace lowlux {
namespace {

constexpr std::size_t kSampleSize = 5;
constexpr double kMinSampleAngle = 0.017444444444444446;  // one degree
constexpr int kMaxDraws = 1000;
constexpr double kMissProbability = 0.01;
constexpr double kMaxSquaredError = 1;

// Multiply with carry; the low word is taken as signed.
class Generator {
 public:
  // The low word is sign-extended, then the product and carry wrap modulo 2^64. From the all-ones
  // state the first step is -4164903690 + 4294967295 = 130063605. Any change here changes which
  // samples are drawn, and so the models.
  u32 next() {
    state_ = static_cast<u64>(static_cast<i32>(state_)) * kMultiplier + (state_ >> 32);
    return static_cast<u32>(state_);
  }

 private:
  static constexpr u64 kMultiplier = 4164903690;
  u64 state_ = ~u64{0};
};

Position inAnchor(const PointPair& pair) { return {pair.x0, pair.y0}; }
Position inFrame(const PointPair& pair) { return {pair.x1, pair.y1}; }

// The cross product over the dot product is the tangent of the angle at the apex, compared here
// without dividing. For arms (100, 0) and (100, 1), 100 < 10000 * 0.01744 holds, so they count as
// one line; (100, 2) gives 200 and does not. Arms pointing opposite ways count too.
bool onOneLine(Position apex, Position a, Position b) {
  const Position u{a.x - apex.x, a.y - apex.y};
  const Position v{b.x - apex.x, b.y - apex.y};
  return std::abs(u.y * v.x - u.x * v.y) < std::abs(u.x * v.x + u.y * v.y) * kMinSampleAngle;
}

// Draws samples of pairs that, in both frames, lie apart and have no three on a line.
class Sampler {
 public:
  Sampler(std::span<const PointPair> pairs, Size image)
      : shuffled_(pairs.begin(), pairs.end()),
        minDistance_(std::max(4, std::min(image.width, image.height) / 16)) {}

  // False when the pairs ran out before the sample was full.
  bool draw() {
    sample_.clear();
    const std::size_t count = shuffled_.size();
    for (std::size_t i = 0; i < count && sample_.size() < kSampleSize; ++i) {
      // A partial shuffle: each step picks among the pairs not yet tried in this draw, so none is
      // tried twice. The order left behind is the start of the next draw.
      std::swap(shuffled_[i], shuffled_[i + generator_.next() % (count - i)]);
      const PointPair& candidate = shuffled_[i];
      if (fits(candidate, inAnchor) && fits(candidate, inFrame)) sample_.push_back(candidate);
    }
    return sample_.size() == kSampleSize;
  }

  const std::vector<PointPair>& sample() const { return sample_; }

 private:
  bool fits(const PointPair& candidate, Position (*positionOf)(const PointPair&)) const {
    const Position c = positionOf(candidate);
    for (auto first = sample_.begin(); first != sample_.end(); ++first) {
      const Position s = positionOf(*first);
      // The distance is the sum of both coordinate differences. For a 640 x 480 image it must
      // exceed 480 / 16 = 30, in the anchor and in the frame alike.
      if (std::abs(c.x - s.x) + std::abs(c.y - s.y) <= minDistance_) return false;
      for (auto second = first + 1; second != sample_.end(); ++second) {
        if (onOneLine(s, c, positionOf(*second))) return false;
      }
    }
    return true;
  }

  Generator generator_;
  std::vector<PointPair> shuffled_;
  std::vector<PointPair> sample_;
  int minDistance_;
};

auto isInlierOf(const MotionModel& model) {
  // The model is captured by value, so the predicate may outlive the argument. A denominator near
  // zero rules a pair out before it is mapped.
  return [model](const PointPair& pair) {
    constexpr double kMinDenominator = 1e-12;
    if (std::abs(model.denominator(inAnchor(pair))) < kMinDenominator) return false;
    const Position mapped = model.map(inAnchor(pair));
    const double dx = mapped.x - pair.x1;
    const double dy = mapped.y - pair.y1;
    return dx * dx + dy * dy <= kMaxSquaredError;
  };
}

// After so many draws, a sample of inliers only has come up but for kMissProbability.
int drawsNeeded(std::size_t inliers, std::size_t pairs) {
  // The share is rounded to steps of 0.005. For 50 inliers of 100 pairs it is 0.5, a clean sample
  // has a chance of 0.5^5 = 0.03125, and log(0.01) / log(0.96875) gives 145 draws. From 399 of 400
  // up it rounds to 1, and no more draws are needed.
  constexpr double kShareSteps = 200;
  const double share = std::trunc(kShareSteps * inliers / pairs + 0.5) / kShareSteps;
  if (share == 1) return 0;
  const double draws = std::log(kMissProbability) / std::log1p(-std::pow(share, kSampleSize));
  return std::min(truncateTo<int>(draws), kMaxDraws);
}

MotionModel meanTranslation(std::span<const PointPair> pairs) {
  if (pairs.empty()) return {};
  Position sum;
  for (const PointPair& pair : pairs) {
    // Widening to double first keeps the difference of two floats from being rounded to float.
    sum.x += double{pair.x1} - pair.x0;
    sum.y += double{pair.y1} - pair.y0;
  }
  return {.t = {sum.x / pairs.size(), sum.y / pairs.size()}};
}

MotionEstimate fit(std::span<const PointPair> pairs, Size image) {
  if (const auto model = fitMotionModel(pairs, image)) return {MotionEstimate::kFound, *model};
  return {MotionEstimate::kDegenerate, fitTranslation(pairs, image)};
}

}  // namespace

MotionEstimate estimateMotionModel(std::span<const PointPair> pairs, Size image) {
  if (pairs.size() < kSampleSize) return {MotionEstimate::kTooFewPairs, meanTranslation(pairs)};

  Sampler sampler(pairs, image);
  MotionEstimate candidate;
  MotionModel best;
  std::size_t bestCount = 0;
  for (int draws = 0, limit = kMaxDraws; draws < limit; ++draws) {
    // The latest candidate is returned here, not the best; if the very first draw fails, that is
    // the default model.
    if (!sampler.draw()) return {MotionEstimate::kTooFewPairs, candidate.model};
    candidate = fit(sampler.sample(), image);
    if (candidate.status != MotionEstimate::kFound) return candidate;
    if (!isPlausible(candidate.model, image)) continue;
    const std::size_t count = std::ranges::count_if(pairs, isInlierOf(candidate.model));
    // On a tie the earlier model stays. As only a higher count gets past this line, the limit
    // below never rises. Implausible candidates still use up a draw.
    if (count <= bestCount) continue;
    best = candidate.model;
    bestCount = count;
    limit = drawsNeeded(count, pairs.size());
  }
  if (bestCount == 0) return {MotionEstimate::kImplausible, {}};

  MotionEstimate refit =
      fit(bestCount >= kSampleSize ? inliersOf(best, pairs) : sampler.sample(), image);
  // A refit may drift out of the plausible range; the sampled model, which has passed that test,
  // then takes its place.
  if (!isPlausible(refit.model, image)) refit.model = best;
  return refit;
}

std::vector<PointPair> inliersOf(const MotionModel& model, std::span<const PointPair> pairs) {
  std::vector<PointPair> inliers;
  std::ranges::copy_if(pairs, std::back_inserter(inliers), isInlierOf(model));
  return inliers;
}

void pointResiduals(std::span<PointPair> pairs, const MotionModel& model) {
  constexpr double kMinDenominator = 1e-10;
  const auto& [A, t, p] = model;
  for (PointPair& pair : pairs) {
    // The results are signed differences, observed minus mapped: under a pure shift of 2, x0 = 10
    // and x1 = 12.5 leave 0.5. The floor on the denominator keeps them from being divided by zero.
    double den = model.denominator(inAnchor(pair));
    if (std::abs(den) < kMinDenominator) den = kMinDenominator;
    pair.x1 = static_cast<float>(pair.x1 - (t[0] + A[0] * pair.x0 + A[1] * pair.y0) / den);
    pair.y1 = static_cast<float>(pair.y1 - (t[1] + A[2] * pair.x0 + A[3] * pair.y0) / den);
  }
}

}  // namespace lowlux
