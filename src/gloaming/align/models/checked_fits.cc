/*
 * Fits one model to a set of pairs and judges whether its change of area, shear and shift is
 * plausible. The three functions that return a Result turn down short lists, run a consensus fit,
 * report its mask and then write the model; they differ in the checks and in what a refused model
 * leaves behind. fitPlausibleModel works by least squares instead and has no minimum number of
 * pairs, as the blending of cells calls it with just four corners.
 */
#include "gloaming/align/models/checked_fits.h"

#include <cmath>

#include "gloaming/align/align_job.h"
#include "gloaming/align/models/linear_algebra.h"

namespace lowlux::gloaming::align {
namespace {

constexpr double kMaxShift = 200;
constexpr double kMaxSkewDegrees = 2;
constexpr double kGlobalThreshold = 3;
constexpr int kMinCornerInliers = 7;

// Both ends are included. NaN fails both comparisons and so is never between.
bool isBetween(double value, double low, double high) { return low <= value && value <= high; }
double areaFactorOf(const FittedModel& m) { return std::abs(m[0] * m[4] - m[1] * m[3]); }

bool isNear(const FittedModel& m) {
  return std::abs(m[2]) <= kMaxShift && std::abs(m[5]) <= kMaxShift;
}

// Takes a copy, which is handed to the decomposition. Values are tested first, so that it never
// meets an infinity or NaN. The angle is then read from element 1: 0.03 is about 1.7 degrees and
// passes, 0.04 is about 2.3 and does not.
bool isFiniteAndUnsheared(FittedModel model) {
  if (!std::ranges::all_of(model.values, [](double value) { return std::isfinite(value); })) {
    return false;
  }
  FittedModel rotation;
  QrDecompose(matrixOf(model), matrixOf(rotation));
  return std::abs(std::atan(model[1]) * 180 / 3.1415926) <= kMaxSkewDegrees;
}

// Of the image's 3 x 3 cells, numbered row by row, the corners are 0, 2, 6 and 8.
bool holdsInThreeCorners(PairSpan inliers, Size image) {
  std::array<int, 9> counts{};
  for (const auto& [source, target] : inliers) {
    // Truncation goes towards 0, so a point at -0.5 would otherwise count for cell 0.
    if (source.x < 0 || source.y < 0) continue;
    // The added 1 keeps points of the image within three cells a side: for a width of 1000 a cell
    // is 334 wide, and x = 999 falls in column 2.
    const i64 cell = truncateTo<int>(source.y) / (image.height / 3 + 1) * i64{3} +
                     truncateTo<int>(source.x) / (image.width / 3 + 1);
    if (cell < 9) ++counts[cell];
  }
  const auto holds = [&](int cell) { return int{counts[cell] >= kMinCornerInliers}; };
  // Three corners with 7 inliers each, so no fit with fewer than 21 inliers gets through.
  return holds(0) + holds(2) + holds(6) + holds(8) >= 3;
}

std::optional<Consensus> fitRansac(ModelType type, PairSpan pairs, double threshold) {
  return type == ModelType::kAffine ? FitAffineRansac(pairs, threshold)
                                    : FitHomographyRansac(pairs, threshold);
}

// The mask always has one entry for each pair, all 0 without a fit, so callers can index it by
// pair either way.
void reportMask(const std::optional<Consensus>& fit, PairSpan pairs, InlierMask* mask) {
  if (mask) *mask = fit ? fit->mask : InlierMask(pairs.size());
}

}  // namespace

// A scale of 1.02 along both axes changes the area by 1.0404 and passes; 1.03 gives 1.0609 and
// fails.
bool CheckModelSanity(const FittedModel& model) {
  return isBetween(areaFactorOf(model), 0.95, 1.05) && isFiniteAndUnsheared(model);
}

// The area is limited apart from the axes: 1.06 along both is fine for each, but their product of
// 1.1236 is not.
bool CheckModelSanityB(const FittedModel& model) {
  const auto isAboutOne = [](double value) { return isBetween(value, 0.9, 1.1); };
  return isAboutOne(model[0]) && isAboutOne(model[4]) && isAboutOne(areaFactorOf(model)) &&
         isNear(model) && isFiniteAndUnsheared(model);
}

Result FitGlobalModel(const PointSetList& settings, PairSpan pairs, Size image, Model& model,
                      Result& status, bool skipCornerTest, InlierMask* mask) {
  if (pairs.size() < kMinPairs) return kTooFewPairs;
  auto fit = FitHomographyRansac(pairs, kGlobalThreshold);
  // With the corner test on, a missing homography also leads to the affine fit. With it skipped
  // there is no second attempt, and a missing homography ends in kNoModel.
  if (!skipCornerTest && !(fit && holdsInThreeCorners(fit->inliersOf(pairs), image))) {
    fit = FitAffineRansac(pairs, settings.fitThreshold);
  }
  reportMask(fit, pairs, mask);
  // The mask has been reported by now, so it shows the inliers even of a model that is refused
  // here.
  if (fit && CheckModelSanity(fit->model) && isNear(fit->model)) {
    model = fit->model.as<float>();
  } else {
    ModelSetIdentity(model);
    // Written only on this path, so callers must initialise `status`. An implausible fit still
    // returns kOk, which means that both values have to be looked at.
    status = kImplausibleMotion;
  }
  return fit ? kOk : kNoModel;
}

Result FitSingleModel(const PointSetList& settings, PairSpan pairs, Model& model,
                      InlierMask* mask) {
  if (pairs.size() < kMinPairs) return kTooFewPairs;
  const auto fit = fitRansac(settings.modelType, pairs, settings.fitThreshold);
  reportMask(fit, pairs, mask);
  if (!fit) return kNoModel;
  model = fit->model.as<float>();
  return kOk;
}

Result FitCheckedModel(const PointSetList& settings, PairSpan pairs, Model& model, float threshold,
                       InlierMask* mask) {
  if (pairs.size() < kMinPairs) return kTooFewPairs;
  const auto fit =
      fitRansac(settings.modelType, pairs, threshold < 0 ? settings.fitThreshold : threshold);
  reportMask(fit, pairs, mask);
  // Unlike FitGlobalModel, this makes no difference between no fit and a refused one.
  const bool isPlausible = fit && CheckModelSanityB(fit->model);
  model = isPlausible ? fit->model.as<float>() : Model{};
  return isPlausible ? kOk : kNoModel;
}

std::optional<FittedModel> fitPlausibleModel(ModelType type, PairSpan pairs) {
  if (type == ModelType::kHomography) {
    const auto homography = FitHomographyLeastSquares(pairs);
    if (!homography || CheckModelSanity(*homography)) return homography;
  }
  const auto affine = FitAffineLeastSquares(pairs);
  return affine && CheckModelSanity(*affine) ? affine : std::nullopt;
}

}  // namespace lowlux::gloaming::align
