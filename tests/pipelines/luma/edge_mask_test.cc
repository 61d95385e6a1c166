/*
 * Checks where buildEdgeMask finds texture: it ignores flat and dark areas, closes small holes
 * inside texture and withdraws around a person. The planes are mostly a faint checkerboard, and an
 * empty person plane stands for nobody.
 */
#include "pipelines/luma/edge_mask.h"

#include <gtest/gtest.h>

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using namespace test;

constexpr Size kSize{240, 90};

// A checkerboard of 4 by 4 cells whose levels differ by 10.
int texture(int x, int y) { return (x / 4 + y / 4) % 2 * 10; }

TEST(EdgeMask, IsEmptyWhereFlatOrDark) {
  // The levels are 21 and 31. The same pattern at 32 and 42 is marked in the next test, so it is
  // the darkness that empties the mask here.
  const auto dark = drawPlane<u8>(kSize, [](int x, int y) { return 21 + texture(x, y); });
  const auto nothing = flatPlane<u8>(kSize, 0);
  EXPECT_TRUE(samePlanes(buildEdgeMask(nullptr, dark, {}), nothing));
  EXPECT_TRUE(samePlanes(buildEdgeMask(nullptr, flatPlane<u8>(kSize, 100).view(), {}), nothing));
}

TEST(EdgeMask, CoversTextureWithItsSmallHolesButNoLargeFlatArea) {
  TestMemory memory;
  const auto luma = drawPlane<u8>(kSize, [](int x, int y) {
    // The hole is 32 samples square and gets filled up to its middle at (40, 44). The flat part
    // from x = 120 on is too wide for that.
    const bool inHole = x >= 24 && x < 56 && y >= 28 && y < 60;
    return inHole || x >= 120 ? 32 : 32 + texture(x, y);
  });
  const auto mask = buildEdgeMask(&memory, luma, {});
  EXPECT_EQ(mask.at(5, 5), 255);
  EXPECT_EQ(mask.at(40, 44), 255);
  EXPECT_EQ(mask.at(200, 44), 0);
}

TEST(EdgeMask, GivesWayAroundThePerson) {
  const auto luma = drawPlane<u8>(kSize, [](int x, int y) { return 100 + texture(x, y); });
  const auto person = drawPlane<u8>(kSize, [](int x, int) { return x < 40 ? 128 : 0; });
  const auto mask = buildEdgeMask(nullptr, luma, person);
  EXPECT_EQ(mask.at(5, 44), 0);
  // The person ends at x = 40, so the middle of the slope lies 12 samples further out.
  EXPECT_NEAR(mask.at(52, 44), 128, 8) << "the slope's middle lies a margin beyond the person";
  EXPECT_EQ(mask.at(200, 44), 255);
}

}  // namespace
}  // namespace lowlux
