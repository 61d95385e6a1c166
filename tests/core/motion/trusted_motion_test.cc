/*
 * Checks which small sets of point pairs are trusted to give a motion and which lead to the
 * identity. Pairs are made by moving chosen points with one known turn and shift, and the last of
 * them may be spoilt. What counts is the error at the image corners, away from where the pairs
 * lie.
 */
#include "core/motion/trusted_motion.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "core/motion/motion_estimation.h"

namespace lowlux {
namespace {

constexpr Size kImage{500, 375};
constexpr MotionModel kTurnAndShift{.A = {1, -0.006, 0.006, 1}, .t = {7, -4}};

// Rounded, since a tracker errs by an eighth of a pixel.
std::vector<PointPair> pairsAt(const std::vector<Position>& positions) {
  const auto rounded = [](double v) { return float(std::round(4 * v) / 4); };
  std::vector<PointPair> pairs;
  for (const Position v : positions) {
    const Position moved = kTurnAndShift.map(v);
    pairs.push_back({float(v.x), float(v.y), rounded(moved.x), rounded(moved.y)});
  }
  return pairs;
}

std::vector<PointPair> withAWrongOne(std::vector<PointPair> pairs, float error = 9) {
  // Needs at least one pair.
  pairs.back().x1 += error;
  return pairs;
}

TEST(TrustedMotion, PutsTheCornersInPlaceFromFewPairsThatAgree) {
  const std::vector<Position> kNearTheMiddle = {{215, 160}, {240, 150}, {285, 165}, {225, 195},
                                                {260, 185}, {290, 200}, {220, 225}, {270, 230}};
  const std::vector<Position> kApart = {{120, 90}, {380, 110}, {250, 300}, {90, 250}};
  // A full model has eight parameters and five pairs give ten equations, so it can bend far enough
  // to take in one wrong pair.
  const std::vector<Position> kAllOver = {{120, 90}, {380, 110}, {250, 300}, {90, 250}, {420, 280}};
  // An expected model of {} means that the pairs are not trusted. Two pairs 261 pixels apart
  // suffice, but two only 13 pixels apart may sit on one moving object.
  const struct {
    const char* name;
    std::vector<PointPair> pairs;
    MotionModel expected;
  } kCases[] = {
      {"near the middle", pairsAt(kNearTheMiddle), kTurnAndShift},
      {"on a line", pairsAt({{60, 90}, {150, 135}, {240, 180}, {300, 210}, {420, 270}}),
       kTurnAndShift},
      {"four", pairsAt(kApart), kTurnAndShift},
      {"one of four wrong", withAWrongOne(pairsAt(kApart)), kTurnAndShift},
      {"one of five wrong, but within a model", withAWrongOne(pairsAt(kAllOver), 6), kTurnAndShift},
      {"two", pairsAt({{120, 90}, {380, 110}}), kTurnAndShift},
      {"one of two wrong", withAWrongOne(pairsAt({{120, 90}, {380, 110}})), {}},
      {"two on one thing that moves", pairsAt({{240, 180}, {250, 188}}), {}},
      {"one", pairsAt({{120, 90}}), {}},
      {"none", {}, {}},
  };
  for (const auto& [name, pairs, expected] : kCases) {
    const MotionModel model = trustedMotion(pairs, kImage);
    // Distrust must return exactly the identity, not something close to it.
    EXPECT_EQ(model == MotionModel{}, expected == MotionModel{}) << name;
    for (const Position corner : cornersOf(kImage)) {
      const Position error = model.map(corner) - expected.map(corner);
      EXPECT_LT(std::hypot(error.x, error.y), 0.7) << name;
    }
  }
}

TEST(TrustedMotion, IsTheEstimateWherePairsCoverTheImage) {
  std::vector<Position> grid;
  for (int i = 0; i < 30; ++i) grid.push_back({40.0 + i % 6 * 84, 30.0 + i / 6 * 78});
  const std::vector<PointPair> pairs = pairsAt(grid);
  // With pairs in six columns and five rows the estimate must pass through unchanged, hence the
  // exact comparison.
  EXPECT_EQ(trustedMotion(pairs, kImage), estimateMotionModel(pairs, kImage).model);
}

}  // namespace
}  // namespace lowlux
