/*
 * Checks the saturation change on single RGB colours and then on whole YUV planes, which
 * applySaturation rewrites in place while returning a mean saturation.
 */
#include "core/tones/saturation.h"

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

// Channels move about the midpoint of the largest and smallest: for (200, 100, 50) that is 125, so
// at -30 red is 125 + 75 * 0.7 = 177.5, cut to 177.
TEST(Saturation, AdjustsOneColour) {
  const struct {
    Rgb colour;
    int amount;
    Rgb expected;
  } cases[] = {
      {{90, 90, 90}, 80, {90, 90, 90}},
      {{255, 8, 8}, 0, {255, 8, 8}},
      {{200, 100, 50}, -100, {125, 125, 125}},
      {{200, 100, 50}, -30, {177, 107, 72}},
      {{200, 100, 50}, 15, {213, 95, 36}},
      {{200, 100, 50}, 50, {250, 83, 0}},  // no more than full saturation
      {{150, 241, 200}, 10, {144, 246, 200}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(adjustSaturation(c.colour, c.amount), c.expected) << "case " << &c - cases;
  }
}

TEST(Saturation, LeavesColoursOutsideTheCubeAndMeasuresThePictureBefore) {
  // In RGB: (200, 100, 50), (255, 196, 200), (254, 195, 199), (5, 15, -45).
  auto y = planeFromRows<u8>({{124, 214}, {213, 5}});
  auto u = planeFromRows<u8>({{86, 120}, {120, 100}});
  auto v = planeFromRows<u8>({{182, 157}, {157, 128}});
  // Three terms are averaged for four pixels; at -100 the adjusted ones turn grey, so the mean is
  // of the input.
  EXPECT_EQ(applySaturation(y, u, v, -100), (178 + 126 + 112) / 3);
  EXPECT_TRUE(samePlanes(y, planeFromRows<u8>({{125, 214}, {224, 5}})));
  EXPECT_TRUE(samePlanes(u, planeFromRows<u8>({{128, 120}, {128, 100}})));
  EXPECT_TRUE(samePlanes(v, planeFromRows<u8>({{128, 157}, {128, 128}})));
}

}  // namespace
}  // namespace lowlux
