/*
 * Turns random planes by each quarter and compares the result with repeated single quarter turns,
 * for one, two and three samples per pixel.
 */
#include "kernels/turn.h"

#include "support/planes.h"

namespace lowlux {
namespace {

template <int kChannels>
void expectClockwiseTurns(Size size) {
  const auto src = test::randomPlane<u8>({size.width * kChannels, size.height}, 0, 255);
  auto expected = clonePlane(nullptr, src);
  for (const int degrees : {0, 90, 180, 270}) {
    auto turned = test::flatPlane<u8>(expected.size(), 0);
    turnPlane<kChannels, u8>(src, turned, degrees);
    EXPECT_TRUE(test::samePlanes(turned, expected)) << degrees;
    // Prepares the next quarter from the current result: a row of the new plane is a column of the
    // old one read from the bottom up, so the new top left pixel is the old bottom left. Adding x
    // % kChannels keeps the samples of a pixel in order.
    expected = test::drawPlane<u8>(
        {turned.height * kChannels, turned.width / kChannels}, [&](int x, int y) {
          return turned.at(y * kChannels + x % kChannels, turned.height - 1 - x / kChannels);
        });
  }
}

TEST(TurnPlane, TurnsClockwiseAndKeepsTheSamplesOfAPixelInOrder) {
  for (const Size size : {Size{1, 1}, {4, 2}, {16, 16}, {67, 35}, {33, 130}}) {
    expectClockwiseTurns<1>(size);
    expectClockwiseTurns<2>(size);
    expectClockwiseTurns<3>(size);
  }
}

}  // namespace
}  // namespace lowlux
