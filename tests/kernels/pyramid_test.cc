/*
 * Checks the pyramid's reduce, expand, subtract and add steps, first on rows worked by hand and
 * then against plain forms on awkward sizes. Detail is a fine level minus its expanded coarse
 * level, so adding the same expansion must restore the fine level exactly. The byte variants clamp
 * instead and are checked one direction at a time.
 */
#include "kernels/pyramid.h"

#include "support/plain_pyramid.h"

namespace lowlux::test {
namespace {

TEST(Pyramid, ReducesWithTwoEqualTapsAtTheEdge) {
  const auto fine = planeFromRows<u8>({{10, 20, 0, 0, 0, 3, 255}});
  OwnedPlane<i16> coarse(nullptr, {4, 1});
  reducePlaneU8(fine, coarse);
  // Coarse values are in sixteenths. Inside, the taps weigh 4, 8, 4, so the 20 gives 80; at an
  // edge two taps weigh 8 each, so (10 + 20) * 8 = 240.
  EXPECT_TRUE(samePlanes(coarse, planeFromRows<i16>({{240, 80, 12, 2064}})));
}

TEST(Pyramid, ReducesWithARepeatedEdgeTruncating) {
  const auto fine = planeFromRows<u8>({{16, 7, 0, 7, 200}, {0, 0, 0, 0, 200}, {9, 9, 9, 9, 9}});
  OwnedPlane<u8> coarse(nullptr, {2, 1});
  pyramidReduce(fine, coarse, {.border = Border::kRepeat, .truncates = true});
  // The repeated top row counts three times out of four: 3 * (3 * 16 + 7) = 165 and 3 * (7 + 7) =
  // 42. Truncation gives 10 and 2, where rounding would make the second 3.
  EXPECT_TRUE(samePlanes(coarse, planeFromRows<u8>({{165 / 16, 42 / 16}})));
}

TEST(Pyramid, ExpandsRepeatingTheLastSample) {
  OwnedPlane<i32> fine(nullptr, {4, 2});
  pyramidExpand(planeFromRows<i32>({{0, 9}}).view(), fine);
  // The sample between 0 and 9 is 4.5, rounded up to 5; past the last coarse sample there is no
  // neighbour, so 9 repeats.
  EXPECT_TRUE(samePlanes(fine, planeFromRows<i32>({{0, 5, 9, 9}, {0, 5, 9, 9}})));
}

template <typename T>
void expectPlainResults(Size size, int limit) {
  const auto fine = randomPlane<T>(size, -limit, limit);
  const auto coarse = randomPlane<T>(size.halved(), -limit, limit, 2);
  const auto expanded = plainExpansion<T>(coarse, size);

  auto reduced = flatPlane<T>(size.halved(), 0);
  pyramidReduce(fine, reduced);
  EXPECT_TRUE(samePlanes(reduced, plainReduction<T>(fine)));

  auto actual = flatPlane<T>(size, 0);
  pyramidExpand(coarse, actual);
  EXPECT_TRUE(samePlanes(actual, expanded));

  auto detail = flatPlane<T>(size, 0);
  // Full-range i16 differences can overflow: 32767 + 32767 wraps to -2, and adding -32767 wraps
  // back to 32767. Saturating would lose the original.
  pyramidSubtract(fine, expanded, detail);
  copyPlane(fine, actual);
  pyramidSubtractExpanded(coarse, actual);
  EXPECT_TRUE(samePlanes(actual, detail));

  pyramidAddExpanded(coarse, actual);
  EXPECT_TRUE(samePlanes(actual, fine));
  pyramidAdd(detail, expanded, actual);
  EXPECT_TRUE(samePlanes(actual, fine));
}

TEST(Pyramid, MatchesThePlainFormsOverTheWholeRange) {
  for (const Size size : kAwkwardSizes) {
    expectPlainResults<i16>(size, 32767);
    expectPlainResults<i32>(size, 1 << 26);
  }
}

TEST(Pyramid, ByteDetailAndCollapseClamp) {
  for (const Size size : kAwkwardSizes) {
    const auto fine = randomPlane<u8>(size, 0, 255);
    // A level rebuilt with a detail gain overshoots at both ends.
    const auto coarse = randomPlane<i16>(size.halved(), -5000, 9000, 2);
    const auto expanded = plainExpansion<i16>(coarse, size);
    const auto expected = [&](int sign) {
      return drawPlane<u8>(size, [&](int x, int y) {
        // The coarse level is in sixteenths around 128, so 2064 >> 4 = 129 moves the sample by
        // one. The sign is -1 for detail and +1 for collapse.
        return std::clamp(fine.at(x, y) + sign * ((expanded.at(x, y) >> 4) - 128), 0, 255);
      });
    };
    auto actual = clonePlane(nullptr, fine);
    chromaDetailU8(coarse, actual);
    EXPECT_TRUE(samePlanes(actual, expected(-1)));
    copyPlane(fine, actual);
    chromaCollapseU8(coarse, actual);
    EXPECT_TRUE(samePlanes(actual, expected(1)));
  }
}

}  // namespace
}  // namespace lowlux::test
