// A textured scene that can be photographed from anywhere, so that the true motion is known.
#pragma once

#include "gloaming/align/model.h"
#include "support/planes.h"

namespace lowlux::test {

using Position = Point<double>;

inline Position mapped(const gloaming::FittedModel& m, Position p) {
  // The model is a 3 x 3 matrix stored row by row. Dividing by w is what brings in the perspective
  // of m[6] and m[7].
  const double w = m[6] * p.x + m[7] * p.y + m[8];
  return {(m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w};
}

inline double lengthOf(Position p) { return std::sqrt(p.x * p.x + p.y * p.y); }

constexpr gloaming::FittedModel shiftBy(double x, double y) {
  return {{1, 0, x, 0, 1, y, 0, 0, 1}};
}

// Smooth blobs of two sizes.
inline double sceneAt(Position p) {
  static const auto knots = randomPlane<u8>({257, 257}, 0, 255);
  const auto blobs = [&](double size) {
    // The offset keeps coordinates above -1000 positive, so that the casts below round down. The
    // knots repeat after 256, which is 1792 pixels for blobs of 7.
    const double x = (p.x + 1000) / size, y = (p.y + 1000) / size;
    const int left = static_cast<int>(x), top = static_cast<int>(y);
    // The weight t * t * (3 - 2 * t) is level at both ends, so the brightness has no crease at a
    // knot.
    const auto mix = [](double a, double b, double t) { return a + (b - a) * t * t * (3 - 2 * t); };
    const auto along = [&](int row) {
      const u8* const line = knots.row(row % 256);
      return mix(line[left % 256], line[(left + 1) % 256], x - left);
    };
    return mix(along(top), along(top + 1), y - top);
  };
  // The sum stays between 20 and 237, which leaves room for a noise of 8 either way.
  return 20 + 0.5 * blobs(7) + 0.35 * blobs(29);
}

// Pixel p shows the scene at seenAt(p).
template <typename SeenAt>
OwnedPlane<u8> photograph(Size size, SeenAt seenAt, int noise = 0, u32 seed = 1) {
  Random random(seed);
  return drawPlane<u8>(size, [&](double x, double y) {
    return sceneAt(seenAt(Position{x, y})) + 0.5 + random.between(-noise, noise);
  });
}

inline OwnedPlane<u8> photographShifted(Size size, Position shift = {}) {
  // What the unshifted photograph shows at q appears here at q + shift.
  return photograph(size, [&](Position p) { return p - shift; });
}

}  // namespace lowlux::test
