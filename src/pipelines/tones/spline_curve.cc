/*
 * Solves for two cubics that meet at 0.6, then evaluates one of them for each table entry, scaling
 * levels to 0..1 on the way in and back on the way out.
 */
#include "pipelines/tones/spline_curve.h"

#include <algorithm>

#include "imagelib/matrix.h"

namespace lowlux {
namespace {

constexpr double kKnot = 0.6;

struct Cubic {
  float a, b, c, d;

  float operator()(float u) const { return d + (c * u + (b * u * u + a * u * u * u)); }
};

struct Spline {
  Cubic lower, upper;  // below the knot, and from it on
};

// The unknowns are a, b, c, d of the lower cubic, then of the upper. The rows for the knot hold
// powers of 0.6 and their derivatives, such as 0.216 = 0.6 cubed and 1.08 = 3 * 0.36, so a change
// of kKnot must change them too.
Spline splineThrough(float knotValue) {
  // clang-format off
  const wicken::Matrix conditions(8, 8, {
      0,     0,    0,   1,  0,     0,    0,   0,    // lower(0) = 0
      0.216, 0.36, 0.6, 1,  0,     0,    0,   0,    // lower(0.6) = knotValue
      0,     0,    0,   0,  0.216, 0.36, 0.6, 1,    // upper(0.6) = knotValue
      0,     0,    0,   0,  1,     1,    1,   1,    // upper(1) = 1
      0,     2,    0,   0,  0,     0,    0,   0,    // lower''(0) = 0
      0,     0,    0,   0,  6,     2,    0,   0,    // upper''(1) = 0
      1.08,  1.2,  1,   0, -1.08, -1.2, -1,   0,    // one slope at the knot
      3.6,   2,    0,   0, -3.6,  -2,    0,   0});  // and one curvature
  // clang-format on
  wicken::Matrix values(8, 1, {0, knotValue, knotValue, 1});
  const wicken::Matrix x = wicken::solveLinearLU(conditions, values);
  return {{x(0), x(1), x(2), x(3)}, {x(4), x(5), x(6), x(7)}};
}

}  // namespace

void buildSplineCurve(std::span<u16> table, int lift) {
  const Spline spline = splineThrough(lift / 255.0f + float{kKnot});
  const int white = static_cast<int>(table.size()) - 1;
  for (int level = 0; level <= white; ++level) {
    const float u = static_cast<float>(level) / white;
    const float tone = u < kKnot ? spline.lower(u) : spline.upper(u);
    // In a table of 4096 with a lift of 20, level 2457 lies at the knot: 0.6784 * 4095 + 0.5 is
    // cut to 2778.
    table[level] = std::min<int>(truncateTo<u16>(tone * white + 0.5), white);
  }
}

}  // namespace lowlux
