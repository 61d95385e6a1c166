// From point pairs to one model: by least squares, and by random sample consensus, which bears
// with wrong pairs. The samples come from a table, so the same pairs give the same model.
#pragma once

#include <optional>

#include "gloaming/align/model.h"
#include "gloaming/align/models/matched_pairs.h"

namespace lowlux::gloaming::align {

// For each pair, 1 when it agrees with a model.
using InlierMask = std::vector<u8>;

struct Consensus {
  FittedModel model;
  InlierMask mask;

  // `pairs` are those that the model was found in.
  MatchedPairs inliersOf(PairSpan pairs) const;
};

class ModelEstimator {
 public:
  virtual ~ModelEstimator() = default;

  // The least-squares model of all the pairs.
  virtual std::optional<FittedModel> FitModel(PairSpan pairs) const = 0;
  // The squared distance of each target from where the model puts its source.
  virtual void ComputeErrors(PairSpan pairs, const FittedModel& model,
                             std::span<float> errors) const = 0;

  // The model of the sample that most pairs agree with to `threshold` pixels. Stops early when a
  // better sample is unlikely at that confidence. Takes more pairs than a sample has.
  std::optional<Consensus> Run(PairSpan pairs, int maxIterations, double threshold,
                               double confidence) const;

  // Returns their number.
  int FindInliers(PairSpan pairs, const FittedModel& model, double threshold,
                  std::span<float> errors, InlierMask& mask) const;
  // Fills `sample` with different pairs, reading the table at `cursor`. False when all attempts
  // gave degenerate samples.
  static bool DrawSample(PairSpan pairs, std::span<MatchedPair> sample, int& cursor, int attempts);
  // Whether no three of the sample's sources, or targets, lie on a line.
  static bool CheckSample(PairSpan sample, Point<float> MatchedPair::*end);

 protected:
  explicit ModelEstimator(int samplePoints) : samplePoints_(samplePoints) {}

 private:
  int samplePoints_;
};

class HomographyEstimator final : public ModelEstimator {
 public:
  explicit HomographyEstimator(int samplePoints = 4) : ModelEstimator(samplePoints) {}
  // Nothing when the points of either end do not spread in both directions.
  std::optional<FittedModel> FitModel(PairSpan pairs) const override;
  void ComputeErrors(PairSpan pairs, const FittedModel& model,
                     std::span<float> errors) const override;
};

class AffineEstimator final : public ModelEstimator {
 public:
  explicit AffineEstimator(int samplePoints = 6) : ModelEstimator(samplePoints) {}
  std::optional<FittedModel> FitModel(PairSpan pairs) const override;
  void ComputeErrors(PairSpan pairs, const FittedModel& model,
                     std::span<float> errors) const override;
};

inline std::optional<FittedModel> FitHomographyLeastSquares(PairSpan pairs) {
  return HomographyEstimator().FitModel(pairs);
}
inline std::optional<FittedModel> FitAffineLeastSquares(PairSpan pairs) {
  return AffineEstimator().FitModel(pairs);
}

// The consensus, its model fitted anew to all its inliers. A threshold of 0 or less stands for 3.
std::optional<Consensus> FitHomographyRansac(PairSpan pairs, double threshold);
std::optional<Consensus> FitAffineRansac(PairSpan pairs, double threshold);

}  // namespace lowlux::gloaming::align
