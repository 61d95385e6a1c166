/*
 * Checks growing and shrinking of masks against distances found by trying every pair of samples.
 * Distance is the sum of the horizontal and vertical steps. Two pairs of operations are compared
 * that differ at the border and at large radii, and they work in place, so a fresh mask is drawn
 * for each call.
 */
#include "imagelib/masks/distance_morph.h"

#include "support/planes.h"

namespace lowlux::wicken {
namespace {

using namespace test;

// Each sample's distance to the nearest set sample, or to the nearest zero one, by trying them all.
OwnedPlane<int> slowDistances(ConstPlane<u8> mask, bool toSet) {
  return drawPlane<int>(mask.size(), [&](int x, int y) {
    // Stays at 9999 when the mask has no such sample, which is farther than any radius tried.
    int nearest = 9999;
    for (int v = 0; v < mask.height; ++v) {
      for (int u = 0; u < mask.width; ++u) {
        if ((mask.at(u, v) != 0) != toSet) continue;
        nearest = std::min(nearest, std::abs(u - x) + std::abs(v - y));
      }
    }
    return nearest;
  });
}

void expectTrueDistances(Size size, auto formula) {
  const auto mask = drawPlane<u8>(size, formula);
  const auto toSet = slowDistances(mask, true), toZero = slowDistances(mask, false);
  for (int r : {1, 2, 3, 4, 7, 8, 16, 126, 128, 253}) {
    const auto expect = [&](const char* name, auto operation, auto isSet) {
      auto actual = drawPlane<u8>(size, formula);
      operation(actual, r);
      const auto expected =
          drawPlane<u8>(size, [&](int x, int y) { return isSet(x, y) ? 255 : 0; });
      EXPECT_TRUE(samePlanes(actual, expected)) << name << " by " << r;
    };
    // From 127 on, growMask sets the whole plane, even an empty one, and shrinkMask clears it;
    // maskDilate and maskErode keep to the true distance.
    expect("grow", growMask, [&](int x, int y) { return r >= 127 || toSet.at(x, y) <= r; });
    expect("shrink", shrinkMask, [&](int x, int y) { return r < 127 && toZero.at(x, y) > r; });
    expect("dilate", maskDilate, [&](int x, int y) { return toSet.at(x, y) <= r; });
    // For maskErode everything outside the plane counts as zero. Column 0 is 1 away from it, so it
    // is cleared at any radius, whereas shrinkMask leaves a full mask full.
    expect("erode", maskErode, [&](int x, int y) {
      return std::min({toZero.at(x, y), x + 1, y + 1, size.width - x, size.height - y}) > r;
    });
  }
}

TEST(DistanceMorph, FollowsTheTrueDistancesInEmptyFullSparseAndDenseMasks) {
  for (const Size size : {Size{0, 0}, {1, 1}, {1, 270}, {270, 1}, {32, 9}, {45, 23}}) {
    // Sparse by design: in the 32 x 9 mask it hits just (27, 7), where 189 + 91 = 280 = 277 + 3.
    const auto isDot = [](int x, int y) { return (x * 7 + y * 13) % 277 == 3; };
    expectTrueDistances(size, [](int, int) { return 0; });
    expectTrueDistances(size, [](int, int) { return 255; });
    expectTrueDistances(size, [&](int x, int y) { return isDot(x, y) ? 1 : 0; });
    expectTrueDistances(size, [&](int x, int y) { return isDot(x, y) ? 0 : 128; });
    expectTrueDistances(size, [](int x, int y) { return x + y == 0; });
  }
}

TEST(DistanceMorph, WritesTheGivenValuesAndOnlyInsideTheView) {
  // The 99s lie outside the view: they keep their value and are no source either, as (3, 0) beside
  // one still gets 10.
  auto mask = planeFromRows<u8>({{0, 5, 0, 0, 99}, {0, 0, 0, 0, 99}});
  distanceMorph(mask.crop({0, 0, 4, 2}), 1, 10, 20);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{20, 20, 20, 10, 99}, {10, 20, 10, 10, 99}})));
}

TEST(DistanceMorph, AThresholdOfZeroOnlyBinarisesButSuchARadiusDoesNothing) {
  auto mask = planeFromRows<u8>({{0, 5, 200}});
  for (int radius : {-1, 0, 254}) {
    maskErode(mask, radius);
    maskDilate(mask, radius);
  }
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{0, 5, 200}})));
  growMask(mask, 0);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{0, 255, 255}})));
}

}  // namespace
}  // namespace lowlux::wicken
