/*
 * Checks how one luma per pixel is picked from several frames by their weights, and how a target
 * brightness is searched. In searchTargetBrightness pixels vote, by luma and level, among
 * candidates 150 apart, for one global target and one per tile. A tile's own votes are weighed
 * against staying close to its neighbours.
 */
#include "core/tones/target_brightness.h"

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

// A weight counts above 100, and the later frame wins: column 2 has both and takes 70, column 0
// has neither and gives 0. A handed down region above 100 overrides that with its brightened luma,
// 64 becoming 100.
TEST(ReferenceLuma, TakesTheLastDominantFrameOrTheBrightenedOneBelow) {
  const auto darkWeight = planeFromRows<u8>({{100, 101, 128, 128, 0}});
  const auto brightWeight = planeFromRows<u8>({{100, 100, 101, 128, 0}});
  const auto dark = planeFromRows<u8>({{10, 20, 30, 64, 255}});
  const auto bright = planeFromRows<u8>({{50, 60, 70, 80, 90}});
  const auto regions = planeFromRows<u8>({{0, 0, 100, 101, 255}});
  const ConstPlane<u8> weights[] = {darkWeight, brightWeight}, lumas[] = {dark, bright};
  EXPECT_TRUE(samePlanes(buildBestExposedLuma(nullptr, weights, lumas),
                         planeFromRows<u8>({{0, 20, 70, 80, 0}})));
  EXPECT_TRUE(
      samePlanes(buildBestExposedLuma(nullptr, weights, lumas, HandedDownRegions{regions, dark}),
                 planeFromRows<u8>({{0, 20, 70, 100, 255}})));
}

// A pixel below 200 asks for the first candidate at least 800 above its level: 2350 gives 3150,
// 2351 already 3300. From 200 to 241 the distance is 80: 3220 gives 3300.
TEST(TargetBrightness, WeighsThePixelsVotes) {
  const struct {
    std::vector<u8> lumas;
    std::vector<i16> levels;
    int target;
  } cases[] = {
      {{0}, {-500}, 3000},
      {{199}, {2350}, 3150},
      {{199}, {2351}, 3300},
      {{200}, {3220}, 3300},
      {{241}, {3221}, 3450},
      {{242, 245}, {4000, 4000}, 3000},
      {{0, 0}, {4600, 4601}, 5400},    // the highest candidate
      {{0, 255}, {2500, 3193}, 3300},  // dulling costs 59, clipping 60
      {{0, 255}, {2500, 3192}, 3000},
      {{200, 255}, {3200, 3153}, 3300},  // 99 against 100
      {{200, 255}, {3200, 3152}, 3000},
      {{0, 246}, {2500, 3108}, 3300},  // just tolerated
      {{0, 246}, {2500, 3107}, 3000},
  };
  for (const auto& c : cases) {
    const auto targets =
        searchTargetBrightness(nullptr, planeFromRows<u8>({c.lumas}).view(),
                               planeFromRows<i16>({c.levels}).view(), 5550, {30, 25});
    EXPECT_EQ(targets.global, c.target) << "case " << &c - cases;
  }
}

// Beside a blown tile that holds the picture at 3000, some bright pixels ask for a higher target.
TEST(TargetBrightness, ATileLeavesItsNeighbourOnlyWhenThatPays) {
  constexpr Size kTile{60, 1};
  const struct {
    int tile, wanted, votesNeeded;
  } cases[] = {
      {0, 3150, 2},  // a tie, which the last tile decides the other way
      {1, 3150, 3}, {1, 3300, 13}, {1, 3450, 21}, {1, 3600, 41}, {1, 3750, 54},
  };
  for (const auto& c : cases) {
    const int left = c.tile * kTile.width;
    // One vote fewer must leave the tile at 3000, which pins the exact threshold.
    for (const int votes : {c.votesNeeded - 1, c.votesNeeded}) {
      auto luma = flatPlane<u8>({2 * kTile.width, 1}, 255);
      auto level = flatPlane<i16>(luma.size(), 2900);
      // At level 2900 these pixels are content with 3000, as 2900 + 80 lies below it; only the
      // ones given a new level ask for more.
      std::fill_n(&luma.at(left, 0), kTile.width, 220);
      std::fill_n(&level.at(left, 0), votes, c.wanted - 80);
      const auto targets = searchTargetBrightness(nullptr, luma, level, 5500, kTile);
      EXPECT_EQ(targets.local.at(left, 0), votes == c.votesNeeded ? c.wanted : 3000) << votes;
    }
  }
}

// A blown area wants 3000 and the rest 4500, ten candidates higher; no step is longer than five.
TEST(TargetBrightness, TilesFollowTheirPixelsInLimitedSteps) {
  constexpr Size kSize{80, 45};
  const auto blown = [](int x, int y) { return x < 30 && y < 25; };
  const auto luma = drawPlane<u8>(kSize, [&](int x, int y) { return blown(x, y) ? 255 : 100; });
  const auto level = drawPlane<i16>(kSize, [&](int x, int y) { return blown(x, y) ? 2900 : 3700; });
  const auto targets = searchTargetBrightness(nullptr, luma, level, 5500, {30, 25});
  // 4500 is 3700 + 800. Five candidates of 150 make 750, so the tiles beside the blown one stop at
  // 3750.
  const int expected[2][3] = {{3000, 3750, 4500}, {3750, 4500, 4500}};
  EXPECT_EQ(targets.global, 3000);
  EXPECT_TRUE(samePlanes(targets.local, drawPlane<i32>(kSize, [&](int x, int y) {
                           return expected[y / 25][x / 30];
                         })));
}

}  // namespace
}  // namespace lowlux
