// Fits that know what a hand-held camera can do between two frames.
#pragma once

#include "base/result.h"
#include "gloaming/align/models/estimators.h"

namespace lowlux::gloaming::align {

inline constexpr int kMinPairs = 10;
inline constexpr Result kTooFewPairs = kInvalidArgument;
inline constexpr Result kNoModel = 5;

enum class ModelType { kAffine = 1, kHomography = 2 };

// How the models of a frame are fitted. Thresholds are in pixels.
struct PointSetList {
  ModelType modelType = ModelType::kAffine;
  float fitThreshold = 1;
  float faceThreshold = 8;
  int meshLevel = -1;  // halvings of the 3 x 3 cells that the weights cover; below 0: no mesh
  int gridSide = 1;
};

// Finite, keeps areas to 5 % and shears by at most 2 degrees.
bool CheckModelSanity(const FittedModel& model);
// Finite, keeps areas and both axes to 10 %, shears by at most 2 degrees and moves the origin by at
// most 200 pixels each way.
bool CheckModelSanityB(const FittedModel& model);

// All three write nothing for kTooFewPairs.

// A homography; unless `skipCornerTest`, an affine model where the homography has no hold in three
// corners of the image. For none, or an implausible one, `model` becomes the identity and `status`
// kImplausibleMotion. The result is the fit's.
Result FitGlobalModel(const PointSetList& settings, PairSpan pairs, Size image, Model& model,
                      Result& status, bool skipCornerTest, InlierMask* mask = nullptr);

// Unchecked. For kNoModel, `model` stays.
Result FitSingleModel(const PointSetList& settings, PairSpan pairs, Model& model,
                      InlierMask* mask = nullptr);

// kNoModel, and the identity, unless the model passes CheckModelSanityB. A negative threshold
// stands for that of the settings.
Result FitCheckedModel(const PointSetList& settings, PairSpan pairs, Model& model, float threshold,
                       InlierMask* mask = nullptr);

// The least-squares model, if it passes CheckModelSanity. A homography that does not gives way to
// the affine model; points in one row or column give no homography, and nothing in its place.
std::optional<FittedModel> fitPlausibleModel(ModelType type, PairSpan pairs);

}  // namespace lowlux::gloaming::align
