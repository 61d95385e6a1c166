// The motion between two frames, from point pairs of which many may be wrong.
#pragma once

#include <span>
#include <vector>

#include "base/geometry.h"
#include "core/motion/motion_model.h"
#include "core/track/point_pair.h"

namespace lowlux {

struct MotionEstimate {
  enum Status {
    kFound = 0,
    kImplausible = -1,  // no candidate was plausible; the model is the identity
    kTooFewPairs = -2,  // no five pairs lie apart and off a line; the model is a last guess
    kDegenerate = -3,   // a fit met pairs on one line; the model is their translation
  };

  Status status = kFound;
  MotionModel model;
};

// Fits models to random samples of five pairs, takes the plausible one that maps the most pairs
// to within a pixel, and refits it to those. The same pairs always give the same model. Fewer
// than five pairs give kTooFewPairs with their mean translation.
MotionEstimate estimateMotionModel(std::span<const PointPair> pairs, Size image);

// The pairs that the model maps to within a pixel.
std::vector<PointPair> inliersOf(const MotionModel& model, std::span<const PointPair> pairs);

// Replaces each (x1, y1) by its distance from where the model puts (x0, y0).
void pointResiduals(std::span<PointPair> pairs, const MotionModel& model);

}  // namespace lowlux
