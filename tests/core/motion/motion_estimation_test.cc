/*
 * Checks that a motion model is recovered from point pairs, even when half of them are wrong, and
 * what is returned when the pairs are too few or the model implausible. Synthetic pairs come from
 * moving a jittered grid by a known model. Recovered models are compared by where they send the
 * image corners, since small errors in the parameters grow with distance.
 */
#include "core/motion/motion_estimation.h"

#include "core/motion/motion_fit.h"
#include "support/planes.h"

namespace lowlux {
namespace {

constexpr Size kImage{500, 375};
constexpr MotionModel kShake{{1.01, -0.02, 0.018, 0.995}, {3.3, -6.1}, {2e-5, -1e-5}};

// A jittered 10 x 10 grid, moved by the model.
std::vector<PointPair> pairsMovedBy(const MotionModel& model) {
  test::Random random;
  std::vector<PointPair> pairs;
  for (int i = 0; i < 100; ++i) {
    const float x = 50 * (i % 10) + random.between(5, 45);
    const float y = 37 * (i / 10) + random.between(5, 32);
    const Position moved = model.map({x, y});
    pairs.push_back({x, y, float(moved.x), float(moved.y)});
  }
  return pairs;
}

void expectSameMotion(const MotionModel& actual, const MotionModel& expected, double tolerance) {
  for (const Position corner : {Position{0, 0}, {500, 0}, {0, 375}, {500, 375}}) {
    EXPECT_NEAR(actual.map(corner).x, expected.map(corner).x, tolerance);
    EXPECT_NEAR(actual.map(corner).y, expected.map(corner).y, tolerance);
  }
}

TEST(MotionEstimation, FindsTheModelAmongWrongPairs) {
  for (const MotionModel& model : {MotionModel{.t = {7, -2.5}}, kShake}) {
    auto pairs = pairsMovedBy(model);
    test::Random random;
    // Half the pairs are off, and all in the same direction, so a mean over them would be off too.
    for (std::size_t i = 0; i < pairs.size(); i += 2) pairs[i].y1 += random.between(3, 30);
    const MotionEstimate estimate = estimateMotionModel(pairs, kImage);
    EXPECT_EQ(estimate.status, MotionEstimate::kFound);
    expectSameMotion(estimate.model, model, 1e-3);
  }
}

TEST(MotionEstimation, FailsWithoutFivePairsOffALine) {
  // The shifts are (1, 2), (2, 2), (3, 2) and (6, 2), whose mean (3, 2) is the fallback.
  const PointPair four[] = {{0, 0, 1, 2}, {90, 0, 92, 2}, {0, 90, 3, 92}, {90, 90, 96, 92}};
  const MotionEstimate estimate = estimateMotionModel(four, kImage);
  EXPECT_EQ(estimate.status, MotionEstimate::kTooFewPairs);
  EXPECT_EQ(estimate.model, (MotionModel{.t = {3, 2}}));
  EXPECT_EQ(estimateMotionModel({}, kImage).model, MotionModel{});

  std::vector<PointPair> line;
  // Ten pairs are enough in number, but points on one line do not determine the model.
  for (float i = 0; i < 10; ++i) line.push_back({40 * i, 30 * i, 40 * i + 1, 30 * i});
  EXPECT_EQ(estimateMotionModel(line, kImage).status, MotionEstimate::kTooFewPairs);
}

TEST(MotionEstimation, RefusesAZoom) {
  // The pairs fit a zoom exactly, so it is its size alone that leads to the identity.
  const auto estimate = estimateMotionModel(pairsMovedBy({.A = {1.1, 0, 0, 1.1}}), kImage);
  EXPECT_EQ(estimate.status, MotionEstimate::kImplausible);
  EXPECT_EQ(estimate.model, MotionModel{});
}

TEST(MotionFit, PlausibilityBoundsScaleShearAndPerspective) {
  // Values lie on both sides of each limit, such as 1.052 and 1.053 for scale, while a shift as
  // large as (400, -300) is no reason to refuse.
  const std::pair<MotionModel, bool> kCases[] = {
      {{.t = {400, -300}}, true},           {{.A = {1.052, 0, 0, 0.951}}, true},
      {{.A = {1.053, 0, 0, 1}}, false},     {{.A = {1, 0, 0, 0.949}}, false},
      {{.A = {1, -0.069, 0.069, 1}}, true}, {{.A = {1, 0.071, 0, 1}}, false},
      {{.A = {1, 0, -0.071, 1}}, false},    {{.p = {9e-5, 0}}, true},
      {{.p = {11e-5, 0}}, false},           {{.p = {0, -15e-5}}, false},
      {{.A = {-1, 0, 0, -1}}, false},       {{.t = {NAN, 0}}, false}};
  for (const auto& entry : kCases) {
    EXPECT_EQ(isPlausible(entry.first, kImage), entry.second) << "case " << &entry - kCases;
  }
}

TEST(MotionFit, PairsOnALineGiveOnlyATranslationInWhichTheRimCountsMost) {
  // Weights 1, 2, 2 and 3 explain the result: 3 * 8 / 8 and 2 * 8 / 8. The points lie just around
  // one and two thirds of the 312.5 pixels from centre to corner.
  const PointPair pairs[] = {
      {354, 187, 354, 187}, {355, 187, 355, 187}, {458, 187, 458, 195}, {459, 187, 467, 187}};
  EXPECT_FALSE(fitMotionModel(pairs, kImage));
  EXPECT_EQ(fitTranslation(pairs, kImage), (MotionModel{.t = {3, 2}}));
}

TEST(MotionEstimation, ResidualsAreWhatTheModelLeavesOver) {
  auto pairs = pairsMovedBy(kShake);
  for (PointPair& pair : pairs) pair.y1 += 2;
  pointResiduals(pairs, kShake);
  for (const PointPair& pair : pairs) {
    ASSERT_NEAR(pair.x1, 0, 1e-4);
    ASSERT_NEAR(pair.y1, 2, 1e-4);
  }

  // Here 1 - 0.25 * 4 is zero; the residual stays finite, as if the divisor were 1e-10.
  PointPair atInfinity{4, 0, 0, 0};
  pointResiduals({&atInfinity, 1}, {.p = {0.25, 0}});
  EXPECT_FLOAT_EQ(atInfinity.x1, -4e10f);
}

}  // namespace
}  // namespace lowlux
