#include "core/tones/black_level.h"

#include "support/planes.h"

namespace lowlux {
namespace {

TEST(BlackLevel, GivesTheDarkPixelsTheirReferenceBrightness) {
  const struct {
    int darkPixels, luma, level, base, hint, expected;
  } cases[] = {
      {4, 20, 600, 100, 0, 302},       // (600 - b) / (4095 - b) = 20 / 255
      {20, 35, 100, 100, 0, -536},     // the fusion is darker than the reference
      {20, 1, 3000, 100, 0, 1999},     // limited by the hint
      {20, 1, 4000, 100, 2000, 3094},  // and by white
      {20, 1, 6000, 6000, 0, 3000},    // nowhere to search
      {3, 20, 600, 100, -7, -7},       // too little is dark
      {20, 0, 600, 100, 7, 600},       // black, and stays black
      {20, 0, 3000, 100, 7, 2007},     // but within the same limits
      {0, 20, 600, 100, 500, 300},    {20, 20, 99, 100, 5, 5},  // below the base
  };
  for (const auto& c : cases) {
    const auto luma = test::drawPlane<u8>(
        {5, 4}, [&](int x, int y) { return y * 5 + x < c.darkPixels ? c.luma : 36; });
    const auto luminance = test::flatPlane<i16>(luma.size(), c.level);
    EXPECT_EQ(luminanceStatistics(luma, luminance, c.base, c.hint, 4095), c.expected)
        << "case " << &c - cases;
  }
}

}  // namespace
}  // namespace lowlux
