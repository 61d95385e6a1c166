// The least-squares motion model of a set of point pairs, and whether a hand could have caused it.
#pragma once

#include <optional>
#include <span>

#include "base/geometry.h"
#include "core/motion/motion_model.h"
#include "core/track/point_pair.h"

namespace lowlux {

// Solves the model's equations, multiplied by their denominator, for at least four pairs. Pairs
// count once near the centre of the image, twice further out and three times at its rim. The
// model is affine when the pairs do not determine p; nothing when they lie on one line. Hints are
// further pairs, of which each counts a tenth.
std::optional<MotionModel> fitMotionModel(std::span<const PointPair> pairs, Size image,
                                          std::span<const PointPair> hints = {});

// The pairs' mean translation, weighted as in the fit.
MotionModel fitTranslation(std::span<const PointPair> pairs, Size image);

// The turn and shift nearest to the pairs; without any, the identity. Pairs that lie close together
// say little about the turn, and get less of it.
MotionModel fitTurnAndShift(std::span<const PointPair> pairs);

// Whether, all over the image, the model scales by less than 5 % and shears by at most 4 degrees.
bool isPlausible(const MotionModel& model, Size image);

}  // namespace lowlux
