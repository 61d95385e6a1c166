// Planes for tests: written out, drawn by a formula or random, and compared with a clear message.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <initializer_list>
#include <random>
#include <vector>

#include "base/owned_plane.h"

namespace lowlux::test {

// The same numbers with every standard library.
class Random {
 public:
  explicit Random(u32 seed = 1) : engine_(seed) {}

  // Both bounds included.
  int between(int low, int high) {
    return static_cast<int>(low + engine_() % (i64{high} - low + 1));
  }
  double real(double low, double high) { return low + (high - low) * engine_() / 4294967296.0; }

 private:
  std::mt19937 engine_;
};

// A plane of formula(x, y) whose rows lie `padding` samples of garbage apart. It ends with its
// last sample, so the sanitizer sees any step beyond.
template <typename T, typename Formula>
OwnedPlane<T> drawPlane(Size size, Formula formula, int padding = 3) {
  const int pitch = size.width + padding;
  const int samples = size.height > 0 ? pitch * size.height - padding : 0;
  OwnedPlane<T> plane(nullptr, {samples, 1}, T(77));
  plane.width = size.width;
  plane.height = size.height;
  plane.pitch = pitch;
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) plane.at(x, y) = static_cast<T>(formula(x, y));
  }
  return plane;
}

template <typename T>
OwnedPlane<T> flatPlane(Size size, T value, int padding = 3) {
  return drawPlane<T>(
      size, [=](int, int) { return value; }, padding);
}

template <typename T>
OwnedPlane<T> randomPlane(Size size, int low, int high, u32 seed = 1, int padding = 3) {
  Random random(seed);
  return drawPlane<T>(
      size, [&](int, int) { return random.between(low, high); }, padding);
}

template <typename T>
OwnedPlane<T> planeFromRows(const std::vector<std::vector<T>>& rows) {
  const Size size{static_cast<int>(rows.front().size()), static_cast<int>(rows.size())};
  return drawPlane<T>(size, [&](int x, int y) { return rows[y][x]; });
}

// The obvious sum over a window around (x, y), with the plane's edge repeated.
template <typename T>
int plainWindowSum(const Plane<T>& plane, int x, int y, int xRadius, int yRadius) {
  int sum = 0;
  for (int v = y - yRadius; v <= y + yRadius; ++v) {
    for (int u = x - xRadius; u <= x + xRadius; ++u) sum += plane.clampedAt(u, v);
  }
  return sum;
}

// EXPECT_TRUE(samePlanes(actual, expected)) names the first sample that differs.
template <typename A, typename B>
testing::AssertionResult samePlanes(const Plane<A>& actual, const Plane<B>& expected,
                                    double tolerance = 0) {
  if (actual.size() != expected.size()) {
    return testing::AssertionFailure()
           << "size " << actual.width << " x " << actual.height << ", expected " << expected.width
           << " x " << expected.height;
  }
  for (int y = 0; y < actual.height; ++y) {
    for (int x = 0; x < actual.width; ++x) {
      if (std::abs(double(actual.at(x, y)) - double(expected.at(x, y))) <= tolerance) continue;
      return testing::AssertionFailure()
             << +actual.at(x, y) << " at (" << x << ", " << y << ") of " << actual.width << " x "
             << actual.height << ", expected " << +expected.at(x, y);
    }
  }
  return testing::AssertionSuccess();
}

}  // namespace lowlux::test
