/*
 * Finds a model that most pairs agree on although some of them are wrong. Run draws small samples,
 * fits a model to each, counts the pairs within the threshold and keeps the model with the largest
 * count, lowering its number of iterations as the count grows. The model is then refitted to all
 * its inliers. Samples come from a fixed table read from its start in each run, so equal input
 * draws equal samples.
 */
#include <cfloat>
#include <cmath>

#include "gloaming/align/models/estimators.h"
#include "gloaming/align/types/random_table.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kSampleAttempts = 100;
constexpr double kDefaultThreshold = 3;

bool areCollinear(Point<float> a, Point<float> b, Point<float> c) {
  const double x1 = b.x - a.x, y1 = b.y - a.y;
  const double x2 = c.x - a.x, y2 = c.y - a.y;
  const double extent = std::abs(x1) + std::abs(y1) + std::abs(x2) + std::abs(y2);
  // Twice the triangle's area, against a limit that grows with its extent. The comparison includes
  // equality, so coinciding points count as collinear too.
  return std::abs(x2 * y1 - y2 * x1) <= FLT_EPSILON * extent;
}

// How many samples it takes to have drawn one of inliers alone, with that confidence.
int iterationsNeeded(double outlierShare, int samplePoints, double confidence, int limit) {
  double allInliers = 1;
  for (int i = 0; i < samplePoints; ++i) allInliers *= 1 - outlierShare;
  // The lower bound keeps the logarithm finite at a confidence of 1.
  const double logRisk = std::log(std::max(1 - std::clamp(confidence, 0.0, 1.0), DBL_MIN));
  const double logMiss = std::log(1 - allInliers);
  // With half the pairs wrong, samples of four and a confidence of 0.995, a sample is clean with
  // probability 0.0625, and log(0.005) / log(0.9375) gives 82. Without outliers logMiss is minus
  // infinity and the result 0, which ends the search. The result never exceeds `limit`, which also
  // stands when logMiss rounds to 0.
  return logMiss < 0 && logRisk > logMiss * limit ? roundTo<int>(logRisk / logMiss) : limit;
}

struct Effort {
  int maxIterations;
  double confidence;
};

std::optional<Consensus> fitRefined(const ModelEstimator& estimator, PairSpan pairs,
                                    double threshold, Effort effort) {
  auto consensus = estimator.Run(pairs, effort.maxIterations,
                                 threshold > 0 ? threshold : kDefaultThreshold, effort.confidence);
  if (consensus) {
    // The mask still describes the sample's model, as it is not computed again after the refit. If
    // the refit fails, the sample's model stays.
    consensus->model = estimator.FitModel(consensus->inliersOf(pairs)).value_or(consensus->model);
  }
  return consensus;
}

}  // namespace

MatchedPairs Consensus::inliersOf(PairSpan pairs) const {
  MatchedPairs inliers;
  inliers.Reserve(static_cast<int>(pairs.size()));
  for (std::size_t i = 0; i < pairs.size(); ++i) {
    if (mask[i]) inliers.Append(pairs[i]);
  }
  return inliers;
}

bool ModelEstimator::CheckSample(PairSpan sample, Point<float> MatchedPair::*end) {
  // Visits each set of three points once, with k < j < i; a sample of four has four of them.
  for (std::size_t i = 2; i < sample.size(); ++i) {
    for (std::size_t j = 1; j < i; ++j) {
      for (std::size_t k = 0; k < j; ++k) {
        if (areCollinear(sample[i].*end, sample[j].*end, sample[k].*end)) return false;
      }
    }
  }
  return true;
}

bool ModelEstimator::DrawSample(PairSpan pairs, std::span<MatchedPair> sample, int& cursor,
                                int attempts) {
  // With fewer pairs than sample points the loop below could never find enough different indices.
  assert(pairs.size() >= sample.size());
  std::vector<std::size_t> drawn;
  drawn.reserve(sample.size());
  for (int attempt = 0; attempt < attempts; ++attempt) {
    drawn.clear();
    while (drawn.size() < sample.size()) {
      const std::size_t index = kSampleIndices[cursor] % pairs.size();
      // Moves on before the test for duplicates, or a repeated index would be read again forever.
      // The caller keeps the cursor, so its next sample continues from here.
      cursor = (cursor + 1) % std::ssize(kSampleIndices);
      if (std::ranges::find(drawn, index) != drawn.end()) continue;
      sample[drawn.size()] = pairs[index];
      drawn.push_back(index);
    }
    // Both ends are checked, since points that are well spread in one image may have been matched
    // to a line in the other.
    if (CheckSample(sample, &MatchedPair::source) && CheckSample(sample, &MatchedPair::target)) {
      return true;
    }
  }
  return false;
}

int ModelEstimator::FindInliers(PairSpan pairs, const FittedModel& model, double threshold,
                                std::span<float> errors, InlierMask& mask) const {
  ComputeErrors(pairs, model, errors);
  mask.resize(pairs.size());
  std::ranges::transform(errors, mask.begin(),
                         [limit = threshold * threshold](float error) { return error <= limit; });
  return static_cast<int>(std::ranges::count(mask, 1));
}

std::optional<Consensus> ModelEstimator::Run(PairSpan pairs, int maxIterations, double threshold,
                                             double confidence) const {
  const int count = static_cast<int>(pairs.size());
  // At least one pair beyond the sample is required, since a model may fit its own sample whatever
  // the pairs are.
  if (count <= samplePoints_) return std::nullopt;

  std::vector<MatchedPair> sample(samplePoints_);
  std::vector<float> errors(count);
  InlierMask mask;
  std::optional<Consensus> best;
  // The first candidate must explain at least as many pairs as a sample holds; after that only a
  // larger count wins, so ties keep the earlier model.
  int mostInliers = samplePoints_ - 1;
  int cursor = 0;
  for (int iteration = 0; iteration < maxIterations; ++iteration) {
    // Gives up when no usable sample turns up, but still returns the best model found so far.
    if (!DrawSample(pairs, sample, cursor, kSampleAttempts)) break;
    const std::optional<FittedModel> candidate = FitModel(sample);
    if (!candidate) continue;
    const int inliers = FindInliers(pairs, *candidate, threshold, errors, mask);
    if (inliers <= mostInliers) continue;
    best = Consensus{*candidate, mask};
    mostInliers = inliers;
    const double outlierShare = static_cast<double>(count - inliers) / count;
    // Each better model lowers the bound of the running loop, which may end it at once if enough
    // samples have been drawn.
    maxIterations = iterationsNeeded(outlierShare, samplePoints_, confidence, maxIterations);
  }
  return best;
}

std::optional<Consensus> FitHomographyRansac(PairSpan pairs, double threshold) {
  return fitRefined(HomographyEstimator(), pairs, threshold,
                    {.maxIterations = 200, .confidence = 0.995});
}

std::optional<Consensus> FitAffineRansac(PairSpan pairs, double threshold) {
  return fitRefined(AffineEstimator(), pairs, threshold,
                    {.maxIterations = 2000, .confidence = 0.99});
}

}  // namespace lowlux::gloaming::align
