/*
 * Checks an edge detector on simple steps and against a plain version on random images. The path
 * is optional smoothing, gradient, magnitude, thinning to ridges, then two thresholds. Some of the
 * rounding is lopsided, and obviousRidges repeats it because the comparison is exact.
 */
#include "imagelib/filters/edge_detector.h"

#include "imagelib/filters/box_filter.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using test::drawPlane;
using test::samePlanes;

OwnedPlane<u8> edgesOf(Plane<u8> src, int radius, double high, double low) {
  test::TestMemory memory;
  // The fill of 9 is no valid result, so a sample that was not written shows.
  auto edges = test::flatPlane<u8>(src.size(), 9, 5);
  detectEdges(&memory, src, edges, radius, high, low);
  return edges;
}

TEST(EdgeDetector, MarksBothSidesOfAStepThatReachesTheThreshold) {
  // A step of 255 has magnitude 180, which meets 180 but not 180.5. Rising from 70 to 73 gives 2,
  // falling back gives 1 and misses the threshold.
  const struct {
    int left, right, column;
    double threshold;
    bool found;
  } cases[] = {{0, 255, 4, 180, true}, {0, 255, 4, 180.5, false}, {255, 0, 4, 180, true},
               {0, 255, 1, 2, true},   {70, 70, 4, 2, false},     {70, 73, 4, 2, true},
               {73, 70, 4, 2, false}};
  for (const auto& c : cases) {
    auto step = drawPlane<u8>({8, 3}, [&](int x, int) { return x < c.column ? c.left : c.right; });
    const auto expected = drawPlane<u8>(step.size(), [&](int x, int) {
      return c.found && (x == c.column - 1 || x == c.column) ? 255 : 0;
    });
    EXPECT_TRUE(samePlanes(edgesOf(step, 0, c.threshold, c.threshold), expected));
  }
}

// Sample by sample, each direction of the gradient on its own.
OwnedPlane<u8> obviousRidges(Plane<u8> src) {
  const auto around = [](Plane<u8> plane, int x, int y) {
    return [=](int dx, int dy) { return plane.clampedAt(x + dx, y + dy); };
  };
  const auto gradient = [&](int x, int y) {
    const auto c = around(src, x, y);
    const int gx = c(1, -1) + 2 * c(1, 0) + c(1, 1) - c(-1, -1) - 2 * c(-1, 0) - c(-1, 1);
    const int gy = c(-1, -1) + 2 * c(0, -1) + c(1, -1) - c(-1, 1) - 2 * c(0, 1) - c(1, 1);
    // The integer division truncates first, so the 0.5 leaves positive values alone and moves
    // negative ones towards zero: -12 / 4 = -3 becomes -2.
    return std::pair(int(gx / 4 + 0.5), int(gy / 4 + 0.5));
  };
  auto magnitude = drawPlane<u8>(src.size(), [&](int x, int y) {
    const auto [gx, gy] = gradient(x, y);
    return std::sqrt(gx * gx + gy * gy) / 1.414 + 0.5;
  });
  return drawPlane<u8>(src.size(), [&](int x, int y) {
    const auto [gx, gy] = gradient(x, y);
    // 10000 stands in for an infinite slope and puts nearly all the weight on the vertical
    // neighbour.
    const float k = gx != 0 ? float(gy) / gx : gy >= 1 ? 10000 : -10000;
    const auto m = around(magnitude, x, y);
    // Estimates the magnitude one step along the gradient by blending two neighbours: for k = 2,
    // half of the diagonal one and half of the vertical one.
    const auto rival = [&](int s) {
      if (k > 1) return 1 / k * m(s, -s) + (1 - 1 / k) * m(0, -s);
      if (k < -1) return -1 / k * m(s, s) + (1 + 1 / k) * m(0, s);
      if (k >= 0) return k * m(s, -s) + (1 - k) * m(s, 0);
      return (1 + k) * m(s, 0) - k * m(s, s);
    };
    // Only a larger rival removes a sample; ties stay, which is why both sides of a step are
    // marked.
    return m(0, 0) < int(rival(1) + 0.5f) || m(0, 0) < int(rival(-1) + 0.5f) ? 0 : m(0, 0);
  });
}

TEST(EdgeDetector, KeepsStrongRidgesAndWeakOnesWithinTwoSamplesOfThem) {
  const struct {
    Size size;
    int radius, high, low;
  } cases[] = {{{67, 45}, 0, 2, 2},
               {{67, 45}, 0, 120, 20},
               {{67, 45}, 1, 35, 9},
               {{1, 9}, 0, 2, 2},
               // Too narrow to be smoothed.
               {{1, 9}, 1, 2, 2}};
  for (const auto& c : cases) {
    auto src = test::randomPlane<u8>(c.size, 0, 255);
    auto smooth = clonePlane(nullptr, src);
    if (c.radius > 0) boxFilterU8(nullptr, smooth, smooth, c.radius);
    const auto ridges = obviousRidges(smooth);
    const auto expected = drawPlane<u8>(c.size, [&](int x, int y) {
      // A weak ridge counts if a strong one lies in the 5 x 5 samples around it. Weak ridges do
      // not pass this on to each other.
      bool nearStrong = false;
      forEachSample([&](u8 ridge) { nearStrong |= ridge >= c.high; },
                    ridges.crop(Rect{x - 2, y - 2, x + 3, y + 3}.intersected(Rect::of(c.size))));
      return nearStrong && ridges.at(x, y) >= c.low ? 255 : 0;
    });
    EXPECT_TRUE(samePlanes(edgesOf(src, c.radius, c.high, c.low), expected));
  }
}

}  // namespace
}  // namespace lowlux::wicken
