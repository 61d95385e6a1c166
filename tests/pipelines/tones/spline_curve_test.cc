/*
 * Checks the tables that buildSplineCurve fills: no lift must leave each level as it is, and other
 * lifts must follow a curve computed here in doubles.
 */
#include "pipelines/tones/spline_curve.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace lowlux {
namespace {

TEST(SplineCurve, NoLiftIsTheIdentity) {
  for (const int size : {4096, 65536}) {
    std::vector<u16> table(size);
    buildSplineCurve(table, 0);
    for (int level = 0; level < size; ++level) ASSERT_EQ(table[level], level);
  }
}

TEST(SplineCurve, FollowsTheNaturalSplineWithinTheRange) {
  for (const int lift : {-200, -20, 20, 100}) {
    std::vector<u16> table(4096);
    buildSplineCurve(table, lift);
    for (int level = 0; level < 4096; ++level) {
      const double u = level / 4095.0, v = 1 - u;
      // Both cubics give 1 at u = 0.6 (0.6 * 0.48 / 0.288 and 0.4 * 0.48 / 0.192), so the pieces
      // meet at the full lift.
      const double bump = u < 0.6 ? u * (0.84 - u * u) / 0.288 : v * (0.64 - v * v) / 0.192;
      const double expected = std::clamp(u + bump * lift / 255, 0.0, 1.0) * 4095;
      ASSERT_NEAR(table[level], expected, 0.51) << "lift " << lift << " at " << level;
    }
  }
}

}  // namespace
}  // namespace lowlux
