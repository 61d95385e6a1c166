/*
 * Checks the two ways of building a 256-entry brightness table: from pairs of pixels at the same
 * place in two planes, and from two histograms, which may count different numbers of pixels.
 */
#include "core/tones/brightness_map.h"

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

// Shifts -40 and 55 take 40..200 to just 0 and 255 at the ends. The table runs 3 above the plain
// shift: with shift 10, lut[100] is 113.
TEST(BrightnessMap, FollowsAShiftAndHoldsItsEnds) {
  const auto from = drawPlane<u8>({161, 2}, [](int x, int) { return 40 + x; });
  for (const int shift : {0, 10, -40, 55}) {
    const auto to = drawPlane<u8>(from.size(), [&](int x, int) { return 40 + x + shift; });
    const BrightnessLut lut = buildBrightnessMapLut(from, to);
    for (int x = 0; x < 256; ++x) EXPECT_EQ(lut[x], std::clamp(x + 3, 43, 200) + shift) << x;
  }
}

// 20 maps to 160 in two pixels, but 30 maps to 100 in three, so both settle at 100, plus 3.
TEST(BrightnessMap, OverrulesAMinorityRatherThanDecrease) {
  const auto from = planeFromRows<u8>({{10, 10, 10, 20, 20, 30, 30, 30, 40}});
  const auto to = planeFromRows<u8>({{50, 50, 250, 160, 160, 100, 100, 100, 200}});
  const BrightnessLut lut = buildBrightnessMapLut(from, to);
  EXPECT_TRUE(std::ranges::is_sorted(lut));
  EXPECT_EQ(lut[10], 53);
  EXPECT_EQ(lut[20], 103);
  EXPECT_EQ(lut[30], 103);
  EXPECT_EQ(lut[40], 203);
}

TEST(BrightnessMap, MapsFlatPlanesToOneValue) {
  const BrightnessLut lut =
      buildBrightnessMapLut(flatPlane<u8>({3, 3}, 9).view(), flatPlane<u8>({3, 3}, 0).view());
  EXPECT_EQ(lut, BrightnessLut{});
}

TEST(HistogramMatch, KeepsEqualHistogramsAndFillsGapsFromBelow) {
  const LumaHistogram histogram =
      histogramY(planeFromRows<u8>({{5, 90, 90}, {90, 200, 255}}).view());
  const BrightnessLut lut = buildHistogramMatchLut(histogram, histogram);
  for (int x = 0; x < 256; ++x) {
    EXPECT_EQ(lut[x], x < 5 ? 0 : x < 90 ? 5 : x < 200 ? 90 : x < 255 ? 200 : 255) << x;
  }
}

// Value 7 holds pixels 3 to 7 of 10, its middle is 4.5 / 10, and pixel 135 of 300 is 144. Both
// ends differ: 0 stays 0 and 255 takes the reference's highest value.
TEST(HistogramMatch, MatchesTheMiddleOfEachValueInAReferenceOfAnotherSize) {
  const auto frame = planeFromRows<u8>({{0, 0, 7, 7, 7, 7, 7, 255, 255, 255}});
  const auto reference = drawPlane<u8>({100, 3}, [](int x, int) { return 100 + x; });
  const BrightnessLut lut = buildHistogramMatchLut(histogramY(frame), histogramY(reference));
  EXPECT_EQ(lut[0], 0);
  EXPECT_EQ(lut[1], 119);
  EXPECT_EQ(lut[7], 144);
  EXPECT_EQ(lut[8], 169);
  EXPECT_EQ(lut[255], 199);
}

}  // namespace
}  // namespace lowlux
