/*
 * Fits a 3 x 3 transformation to matched pairs and measures how far it leaves each source from its
 * target. The homography normalises both ends of the pairs, finds the solution as an eigenvector
 * in those coordinates and maps it back to pixels. The affine fit hands its two rows to one
 * least-squares solver as two right sides. Errors are squared distances, so a limit for them has
 * to be squared too.
 */
#include <cmath>

#include "gloaming/align/models/estimators.h"
#include "gloaming/align/models/linear_algebra.h"

namespace lowlux::gloaming::align {
namespace {

Point<double> widened(Point<float> point) { return {point.x, point.y}; }

// Moves points to a mean of 0 and a mean deviation of 1, where the equations are well conditioned.
struct Normalisation {
  Point<double> centre;
  // Reciprocal of the mean absolute deviation, for each axis by itself: x values of 0 and 10 give
  // centre 5 and scale 0.2, and so become -1 and 1.
  Point<double> scale;

  Point<double> of(Point<float> point) const {
    return {(point.x - centre.x) * scale.x, (point.y - centre.y) * scale.y};
  }
  FittedModel forward() const {
    return {{scale.x, 0, -centre.x * scale.x, 0, scale.y, -centre.y * scale.y, 0, 0, 1}};
  }
  FittedModel backward() const {
    return {{1 / scale.x, 0, centre.x, 0, 1 / scale.y, centre.y, 0, 0, 1}};
  }
};

std::optional<Normalisation> normalisationOf(PairSpan pairs, Point<float> MatchedPair::*end) {
  const double count = static_cast<double>(pairs.size());
  Point<double> sum;
  for (const MatchedPair& pair : pairs) sum = sum + widened(pair.*end);
  const Point<double> centre{sum.x / count, sum.y / count};

  Point<double> spread;
  for (const MatchedPair& pair : pairs) {
    const Point<double> offset = widened(pair.*end) - centre;
    spread = spread + Point<double>{std::abs(offset.x), std::abs(offset.y)};
  }
  // Points that share one x or one y would need an infinite scale, so there is no normalisation
  // and FitModel returns no model.
  if (spread.x == 0 || spread.y == 0) return std::nullopt;
  return Normalisation{centre, {count / spread.x, count / spread.y}};
}

}  // namespace

// Each pair gives two equations that are linear in the nine values. The values of length 1 that
// fit them best are the last eigenvector of the sum of their outer products.
std::optional<FittedModel> HomographyEstimator::FitModel(PairSpan pairs) const {
  const auto from = normalisationOf(pairs, &MatchedPair::source);
  const auto to = normalisationOf(pairs, &MatchedPair::target);
  if (!from || !to) return std::nullopt;

  double products[9 * 9] = {};
  for (const MatchedPair& pair : pairs) {
    const auto [x, y] = from->of(pair.source);
    const auto [u, v] = to->of(pair.target);
    // This is u = (h0 x + h1 y + h2) / (h6 x + h7 y + h8) multiplied out by its denominator; b
    // does the same for v.
    const double a[9] = {x, y, 1, 0, 0, 0, -u * x, -u * y, -u};
    const double b[9] = {0, 0, 0, x, y, 1, -v * x, -v * y, -v};
    for (int i = 0; i < 9; ++i) {
      for (int j = 0; j < 9; ++j) products[9 * i + j] += a[i] * a[j] + b[i] * b[j];
    }
  }
  double values[9];
  double vectors[9 * 9];
  SymmetricEigen({products, 9, 9, 9}, values, {vectors, 9, 9, 9});

  FittedModel normalised;
  // Row 8 belongs to the smallest eigenvalue, as SymmetricEigen sorts them in descending order.
  std::copy_n(&vectors[8 * 9], 9, normalised.values.begin());
  // Read from right to left: normalise the source, transform it, then undo the normalisation of
  // the target.
  FittedModel model = MatrixGemm(MatrixGemm(to->backward(), normalised), from->forward());
  // A common factor does not change what a homography does, and ComputeErrors counts on a ninth
  // value of 1.
  const double last = model[8];
  for (double& value : model.values) value /= last;
  return model;
}

void HomographyEstimator::ComputeErrors(PairSpan pairs, const FittedModel& m,
                                        std::span<float> errors) const {
  std::ranges::transform(pairs, errors.begin(), [m](const MatchedPair& pair) {
    const auto [x, y] = widened(pair.source);
    const double w = 1 / (m[6] * x + m[7] * y + 1);
    const double dx = (m[0] * x + m[1] * y + m[2]) * w - pair.target.x;
    const double dy = (m[3] * x + m[4] * y + m[5]) * w - pair.target.y;
    return static_cast<float>(dx * dx + dy * dy);
  });
}

// The model's two rows solve the same system, for the targets' x and for their y.
std::optional<FittedModel> AffineEstimator::FitModel(PairSpan pairs) const {
  const int count = static_cast<int>(pairs.size());
  std::vector<double> storage(5 * pairs.size());
  // Each pair fills a column, since SolveLeastSquares takes the matrix transposed: rows 0 to 2 are
  // the unknowns' factors, rows 3 and 4 the right sides.
  const Plane<double> columns(storage.data(), count, 5, count);
  for (int i = 0; i < count; ++i) {
    const auto& [source, target] = pairs[i];
    const double equation[5] = {source.x, source.y, 1, target.x, target.y};
    for (int k = 0; k < 5; ++k) columns.at(i, k) = equation[k];
  }
  FittedModel model;
  // Only the top two rows are written. Pairs that leave the system underdetermined still give a
  // model, the one with the shortest rows.
  SolveLeastSquares(columns.rows({0, 3}), columns.rows({3, 5}), matrixOf(model).rows({0, 2}));
  return model;
}

void AffineEstimator::ComputeErrors(PairSpan pairs, const FittedModel& model,
                                    std::span<float> errors) const {
  std::ranges::transform(pairs, errors.begin(), [m = model.as<float>()](const MatchedPair& pair) {
    const auto [x, y] = pair.source;
    const float dx = m[0] * x + m[1] * y + m[2] - pair.target.x;
    const float dy = m[3] * x + m[4] * y + m[5] - pair.target.y;
    return dx * dx + dy * dy;
  });
}

}  // namespace lowlux::gloaming::align
