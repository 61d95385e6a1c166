#include "core/motion/trusted_motion.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

#include "core/motion/motion_estimation.h"
#include "core/motion/motion_fit.h"

namespace lowlux {
namespace {

constexpr double kMaxCornerError = 1;
constexpr double kMaxDisagreement = 3;  // of two movements; a hand's turn alone can make that

bool isWithin(double distance, Position v) { return v.x * v.x + v.y * v.y <= distance * distance; }

bool agreeAtCorners(const MotionModel& a, const MotionModel& b, Size image) {
  return std::ranges::all_of(cornersOf(image), [&](Position corner) {
    return isWithin(kMaxCornerError, a.map(corner) - b.map(corner));
  });
}

// Neighbours follow each other in the list, so every third pair is one from everywhere.
bool needsNoThirdOf(std::span<const PointPair> pairs, const MotionModel& model, Size image) {
  constexpr std::size_t kFewestToFit = 4;
  for (std::size_t third = 0; third < 3; ++third) {
    std::vector<PointPair> others;
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      if (i % 3 != third) others.push_back(pairs[i]);
    }
    if (others.size() < kFewestToFit) return false;
    const auto refit = fitMotionModel(others, image);
    if (!refit || !agreeAtCorners(*refit, model, image)) return false;
  }
  return true;
}

Position movementOf(const PointPair& pair) {
  return Position{pair.x1, pair.y1} - Position{pair.x0, pair.y0};
}

// Whether the pairs moved far for how close together they lie. They may then lie on a thing that
// moves, and a frame that follows it is worse than one that stays.
bool areOnOneMovingThing(std::span<const PointPair> pairs) {
  constexpr double kFarthestReach = 3;  // in lengths of the movement
  const PointPair& first = pairs.front();
  const Position moved = movementOf(first);
  const double reach = kFarthestReach * std::sqrt(moved.x * moved.x + moved.y * moved.y);
  return std::ranges::all_of(pairs, [&](const PointPair& pair) {
    return isWithin(reach, Position{pair.x0, pair.y0} - Position{first.x0, first.y0});
  });
}

// The largest group that moved as one of them did, if it is two pairs at least and the majority,
// and does not lie on one moving thing.
std::vector<PointPair> movedAlike(std::span<const PointPair> pairs) {
  std::vector<PointPair> largest;
  for (const PointPair& leader : pairs) {
    std::vector<PointPair> group;
    std::ranges::copy_if(pairs, std::back_inserter(group), [&](const PointPair& pair) {
      return isWithin(kMaxDisagreement, movementOf(pair) - movementOf(leader));
    });
    if (group.size() > largest.size()) largest = group;
  }
  const bool isMajority = largest.size() >= 2 && 2 * largest.size() > pairs.size();
  return isMajority && !areOnOneMovingThing(largest) ? largest : std::vector<PointPair>();
}

// Where the pairs say nothing about the corners, these follow the pairs' turn and shift.
MotionModel fitWithSteadyCorners(std::span<const PointPair> pairs, Size image) {
  const MotionModel turnAndShift = fitTurnAndShift(pairs);
  std::vector<PointPair> hints;
  for (const Position corner : cornersOf(image)) {
    const auto [x, y] = turnAndShift.map(corner);
    hints.push_back({float(corner.x), float(corner.y), float(x), float(y)});
  }
  return *fitMotionModel(pairs, image, hints);
}

}  // namespace

MotionModel trustedMotion(std::span<const PointPair> pairs, Size image) {
  // With eight parameters, a model meets four of its pairs even when all of them are wrong.
  constexpr std::size_t kFewestToConfirm = 5;
  const auto [status, model] = estimateMotionModel(pairs, image);
  std::vector<PointPair> agreeing;
  if (status == MotionEstimate::kFound) agreeing = inliersOf(model, pairs);
  if (agreeing.size() < kFewestToConfirm) {
    agreeing = movedAlike(pairs);
    if (agreeing.empty()) return {};
  } else if (needsNoThirdOf(agreeing, model, image)) {
    return model;
  }
  return fitWithSteadyCorners(agreeing, image);
}

}  // namespace lowlux
