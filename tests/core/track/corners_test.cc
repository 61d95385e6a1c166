/*
 * Checks the Sobel gradients against a direct formula, the corner measure on single tensors, and
 * the choice of corners on planes with hand-placed gradients. cornersOf turns spots into gradient
 * planes and runs detectCorners, so a test can set each corner's strength without drawing a
 * picture.
 */
#include "core/track/corners.h"

#include "kernels/gradients.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using namespace test;

TEST(Gradients, AreSobelSumsRoundedDown) {
  for (const Size size : {Size{1, 1}, {1, 5}, {5, 1}, {71, 9}}) {
    const auto plane = randomPlane<u8>(size, 0, 255);
    const auto s = [&](int x, int y) { return plane.clampedAt(x, y); };
    const auto down = [&](int x, int y) { return s(x, y - 1) + 2 * s(x, y) + s(x, y + 1); };
    const auto along = [&](int x, int y) { return s(x - 1, y) + 2 * s(x, y) + s(x + 1, y); };
    // The shift rounds towards minus infinity: the extreme sums 1020 and -1020 give 127 and -128,
    // which just fit i8.
    const auto gx = [&](int x, int y) { return (down(x + 1, y) - down(x - 1, y)) >> 3; };
    const auto gy = [&](int x, int y) { return (along(x, y + 1) - along(x, y - 1)) >> 3; };
    const Gradients gradients = sobelGradients(nullptr, plane);
    EXPECT_TRUE(samePlanes(gradients.x, drawPlane<i8>(size, gx)));
    EXPECT_TRUE(samePlanes(gradients.y, drawPlane<i8>(size, gy)));
  }
}

TEST(Gradients, CornernessTakesTheNearerOfTwoLines) {
  // The exact root of 600^2 + 100^2 is about 608; 620 is the estimate in its place.
  EXPECT_EQ((StructureTensor{1000, 50, 400}.cornerness()), 1400 - 620);
  EXPECT_EQ((StructureTensor{1000, -200, 700}.cornerness()), 1700 - 509);
}

struct Spot {
  int x, y, strength;
};

// Each spot has the response strength^2 at its own position, and none elsewhere.
std::vector<Corner> cornersOf(const std::vector<Spot>& spots, CornerGrid grid) {
  auto gx = flatPlane<i8>({101, 60}, 0);
  auto gy = flatPlane<i8>({101, 60}, 0);
  for (const auto& [x, y, strength] : spots) {
    // The two gradients lie on different pixels, so their product sums to zero, and the only 3 by
    // 3 window that holds both is centred on (x, y).
    gx.at(x - 1, y - 1) = gy.at(x + 1, y + 1) = static_cast<i8>(strength);
  }
  TestMemory memory;
  return detectCorners(&memory, gx, gy, grid);
}

// 12 squared is too weak and 13 squared enough, and a corner 11 from a stronger one falls while
// one 12 away stays. In a full list a stronger newcomer takes the weakest one's slot, so the
// result is not sorted.
TEST(Corners, KeepsTheStrongestWellApart) {
  // Two cells, of columns 10..50 and 51..90; corners stay 12 apart.
  constexpr CornerGrid kGrid{.cols = 2, .rows = 1, .pointsPerCell = 2, .maxPoints = 3};
  const struct {
    const char* name;
    std::vector<Spot> spots;
    std::vector<Corner> expected;
  } kCases[] = {
      {"too weak", {{20, 20, 12}, {70, 20, 13}}, {{70, 20, 169}}},
      {"margin", {{9, 20, 50}, {91, 20, 50}, {30, 50, 50}, {90, 49, 20}}, {{90, 49, 400}}},
      {"two a cell, ties in reading order",
       {{15, 40, 20}, {40, 15, 20}, {50, 40, 30}},
       {{50, 40, 900}, {40, 15, 400}}},
      {"too close", {{20, 20, 30}, {31, 20, 25}, {20, 32, 20}}, {{20, 20, 900}, {20, 32, 400}}},
      {"stronger neighbour", {{48, 20, 20}, {54, 20, 30}}, {{54, 20, 900}}},
      {"weaker neighbour",
       {{48, 20, 30}, {54, 20, 25}, {62, 20, 20}},
       {{48, 20, 900}, {62, 20, 400}}},
      {"full list gives up its weakest",
       {{15, 15, 50}, {15, 40, 20}, {80, 15, 40}, {80, 40, 30}},
       {{15, 15, 2500}, {80, 40, 900}, {80, 15, 1600}}},
      {"full list refuses an equal",
       {{15, 15, 50}, {15, 40, 20}, {80, 15, 40}, {80, 40, 20}},
       {{15, 15, 2500}, {15, 40, 400}, {80, 15, 1600}}},
  };
  for (const auto& [name, spots, expected] : kCases) {
    EXPECT_EQ(cornersOf(spots, kGrid), expected) << name;
  }
  EXPECT_TRUE(cornersOf({{20, 20, 30}}, {.rows = 0}).empty());
}

}  // namespace
}  // namespace lowlux
