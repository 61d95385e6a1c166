#pragma once

#include <array>

#include "base/geometry.h"

namespace lowlux {

// In pixels.
using Position = Point<double>;

constexpr std::array<Position, 4> cornersOf(Size image) {
  const double width = image.width, height = image.height;
  return {{{0, 0}, {width, 0}, {0, height}, {width, height}}};
}

// Takes a position v of the anchor to the same scene point in another frame:
// (A v + t) / (1 - p . v). The default is the identity.
struct MotionModel {
  std::array<double, 4> A{1, 0, 0, 1};  // row by row
  std::array<double, 2> t{0, 0};
  std::array<double, 2> p{0, 0};

  constexpr double denominator(Position v) const { return 1 - p[0] * v.x - p[1] * v.y; }

  // The denominator at `v` must not be 0.
  constexpr Position map(Position v) const {
    const double den = denominator(v);
    return {(A[0] * v.x + A[1] * v.y + t[0]) / den, (A[2] * v.x + A[3] * v.y + t[1]) / den};
  }

  // The same motion between images `factor` times as large.
  constexpr MotionModel scaled(double factor) const {
    return {A, {t[0] * factor, t[1] * factor}, {p[0] / factor, p[1] / factor}};
  }

  friend constexpr bool operator==(const MotionModel&, const MotionModel&) = default;
};

}  // namespace lowlux
