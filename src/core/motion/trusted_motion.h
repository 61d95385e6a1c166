#pragma once

#include <span>

#include "base/geometry.h"
#include "core/motion/motion_model.h"
#include "core/track/point_pair.h"

namespace lowlux {

// The motion to register a frame by. It is the estimate if the corners stay in place, to a pixel,
// whichever third of its pairs is left out. Else the pairs leave them to chance, and they follow
// the pairs' turn and shift. Without an estimate that five pairs confirm, pairs of which most
// disagree give the identity, and so do those that seem to lie on one thing that moves.
MotionModel trustedMotion(std::span<const PointPair> pairs, Size image);

}  // namespace lowlux
