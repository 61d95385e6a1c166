/*
 * Checks the two halves of a guided filter: fitting a line from luma to mask around each pixel,
 * then interpolating the averaged lines and applying them to a luma plane, in the main case eight
 * times as wide and high. Slopes and offsets are fixed-point numbers with 1024 for one, and
 * weights run from 0 to 128. Slow models give the expected results, while small planes worked out
 * by hand pin clamping, overflow and the way interpolation ends at the borders.
 */
#include "core/fusion/guided_weights.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::test {
namespace {

template <typename Sample>
int windowSum(Size size, int x, int y, Sample sample) {
  int sum = 0;
  for (int j = y - 4; j <= y + 4; ++j) {
    for (int i = x - 4; i <= x + 4; ++i) {
      // Positions beyond the border repeat the edge, so the sum has 81 terms at any pixel and the
      // divisor stays fixed.
      sum += sample(std::clamp(i, 0, size.width - 1), std::clamp(j, 0, size.height - 1));
    }
  }
  return sum;
}

GuideCoefs plainFit(ConstPlane<u8> luma, ConstPlane<u8> mask) {
  const Size size = luma.size();
  auto slopes = flatPlane<i32>(size, 0);
  // Drawing the offsets also fills slopes, so both are complete before the averaging below starts.
  const auto offsets = drawPlane<i32>(size, [&](int x, int y) {
    const auto mean = [&](auto sample) { return float(1.0 / 81) * windowSum(size, x, y, sample); };
    const float mI = mean([&](int i, int j) { return luma.at(i, j); });
    const float mp = mean([&](int i, int j) { return mask.at(i, j); });
    const float mII = mean([&](int i, int j) { return luma.at(i, j) * luma.at(i, j); });
    const float mIp = mean([&](int i, int j) { return luma.at(i, j) * mask.at(i, j); });
    // Covariance over variance; the 40 keeps the slope small where luma is nearly flat and
    // prevents a division by zero.
    const float a = (mIp - mp * mI) / (mII - mI * mI + 40);
    slopes.at(x, y) = truncateTo<i32>(a * 1024);
    return (mp - mI * a) * 16;
  });
  const auto mean = [&](ConstPlane<i32> plane, int x, int y) {
    return windowSum(size, x, y, [&](int i, int j) { return plane.at(i, j); }) / 81;
  };
  // Offsets are averaged in sixteenths and only then multiplied by 64 to reach 1024ths; the order
  // matters because the integer division by 81 truncates.
  return {drawPlane<i16>(size, [&](int x, int y) { return mean(slopes, x, y); }),
          drawPlane<i32>(size, [&](int x, int y) { return mean(offsets, x, y) * 64; })};
}

TEST(GuidedWeights, FlatMaskIsItsOwnOffset) {
  const GuideCoefs coefs =
      fitGuideCoefs(nullptr, flatPlane<u8>({5, 3}, 77).view(), flatPlane<u8>({5, 3}, 100).view());
  EXPECT_TRUE(samePlanes(coefs.slope, flatPlane<i16>({5, 3}, 0)));
  EXPECT_TRUE(samePlanes(coefs.offset, flatPlane<i32>({5, 3}, 100 * 1024)));
}

TEST(GuidedWeights, FitMatchesThePlainForm) {
  for (const Size size : {Size{1, 1}, Size{2, 13}, Size{9, 1}, Size{53, 24}}) {
    // Full steps of the mask on faint steps of the luma give the steepest lines, of both signs.
    const auto luma = randomPlane<u8>(size, 240, 255);
    const auto mask = drawPlane<u8>(
        size, [&](int x, int y) { return x < 40 && (luma.at(x, y) > 247) == (y < 12) ? 255 : 0; });
    TestMemory memory;
    const GuideCoefs coefs = fitGuideCoefs(&memory, luma, mask);
    const GuideCoefs expected = plainFit(luma, mask);
    EXPECT_TRUE(samePlanes(coefs.slope, expected.slope));
    EXPECT_TRUE(samePlanes(coefs.offset, expected.offset));
  }
}

TEST(GuidedWeights, ASmallEpsGivesSteepLinesThatAreClamped) {
  const auto luma = drawPlane<u8>({4, 4}, [](int x, int) { return 100 + x % 2; });
  const auto mask = drawPlane<u8>({4, 4}, [](int x, int) { return 255 * (x % 2); });
  // The luma variance is 2/9 in each window, so the slope is about 244 and the offset about
  // -24,400, both beyond their limits.
  const GuideCoefs coefs = fitGuideCoefs(nullptr, luma, mask, {.radius = 1, .eps = 0.01f});
  EXPECT_TRUE(samePlanes(coefs.slope, flatPlane<i16>({4, 4}, 32767)));
  EXPECT_TRUE(samePlanes(coefs.offset, flatPlane<i32>({4, 4}, -4096 * 1024)));
  auto weights = planeFromRows<u8>({{0, 130, 255, 128}});
  applyGuidedWeights(nullptr, coefs, weights, weights);
  // For 130, (32767 * 130 - 4096 * 1024 + 512) >> 10 is 64. The same plane is input and output.
  EXPECT_TRUE(samePlanes(weights, planeFromRows<u8>({{0, 64, 128, 0}})));
}

TEST(GuidedWeights, InterpolatesAnyColumnsAtAnyShift) {
  const auto coefs = planeFromRows<i32>({{0, 80, 240}});
  // The 9 lies before the first requested column and must stay. At shift 1 the columns hold at
  // 160, one step short of the last coefficient, instead of reaching 240.
  const std::pair<int, std::vector<i32>> cases[] = {{0, {9, 80, 240}},
                                                    {1, {9, 40, 80, 160, 160, 160}},
                                                    {3, {9, 10, 20, 30, 40, 50, 60, 70, 80, 100}}};
  for (const auto& [shift, expected] : cases) {
    std::vector<i32> row(expected.size(), 9);
    interpolateCoefRow(coefs, shift, 0, {1, int(row.size())}, row.data());
    EXPECT_EQ(row, expected);
  }
}

TEST(GuidedWeights, InterpolatesTheLargestOffsetsWithoutOverflow) {
  constexpr i32 kLargest = 4096 * 1024;
  std::vector<i32> row(33);
  // Weights of up to 64 in each direction could scale 2^22 to 2^34, more than 32 bits hold.
  interpolateCoefRow(planeFromRows<i32>({{kLargest, -kLargest}}).view(), 6, 0, {0, 33}, row.data());
  EXPECT_EQ(row[0], kLargest);
  EXPECT_EQ(row[16], kLargest / 2);
  EXPECT_EQ(row[32], 0);
}

TEST(GuidedWeights, InterpolatedRowsLagAndEndFlat) {
  const auto coefs = planeFromRows<i16>({{0, -10}, {160, 160}, {7, 7}});
  auto rows = flatPlane<i16>({6, 12}, 0);
  for (int y = 0; y < rows.height; ++y)
    interpolateCoefRow(coefs, 2, y, {0, rows.width}, rows.row(y));
  const std::vector<i16> first{0, -2, -5, -7, -7, -7}, last(6, 7);
  // Row 5 is a quarter of the way from the first to the second row of coefficients, and row 8
  // jumps to the last row without blending. Halves round up, so -2.5 becomes -2.
  EXPECT_TRUE(samePlanes(rows, planeFromRows<i16>({first,
                                                   first,
                                                   first,
                                                   first,
                                                   first,
                                                   {40, 38, 36, 34, 34, 34},
                                                   {80, 79, 78, 76, 76, 76},
                                                   {120, 119, 119, 118, 118, 118},
                                                   last,
                                                   last,
                                                   last,
                                                   last})));
}

template <typename T>
int plainInterpolation(ConstPlane<T> coefs, int x, int y) {
  // Holds x at the last column that still interpolates, or at 0 for a single coefficient; the
  // clamp's bounds are 0 and x.
  x = std::clamp(4 * (coefs.width - 1) - 1, 0, x);
  const int r = y / 4, c = x / 4, fx = x % 4, fy = y % 4;
  // Without a fraction the right neighbour is not read, which a plane one coefficient wide needs.
  const auto along = [&](const T* row) { return (4 - fx) * row[c] + fx * row[c + (fx > 0)]; };
  // Each row blends with the one above, which is the lag; the last row blends with itself.
  const T* top = coefs.clampedRow(r >= coefs.height - 1 ? r : r - 1);
  return ((4 - fy) * along(top) + fy * along(coefs.clampedRow(r)) + 8) >> 4;
}

TEST(GuidedWeights, SteepestLinesDoNotOverflow) {
  const auto luma = planeFromRows<u8>({{0, 255}});
  auto weights = flatPlane<u8>({2, 1}, 1);
  for (const int sign : {-1, 1}) {
    const GuideCoefs coefs{flatPlane<i16>({1, 1}, sign * 11 * 1024),
                           flatPlane<i32>({1, 1}, sign * 3000 * 1024)};
    applyGuidedWeights(nullptr, coefs, luma, weights);
    EXPECT_TRUE(samePlanes(weights, flatPlane<u8>({2, 1}, sign > 0 ? 128 : 0)));
  }
}

TEST(GuidedWeights, WeightsMatchThePlainForm) {
  for (const Size small : {Size{1, 1}, Size{2, 3}, Size{76, 51}}) {
    const GuideCoefs coefs{randomPlane<i16>(small, -1500, 1000),
                           randomPlane<i32>(small, -50'000, 250'000, 2)};
    const Size size{8 * small.width, 8 * small.height};
    const auto luma = randomPlane<u8>(size, 0, 255, 3);
    auto weights = flatPlane<u8>(size, 0);
    TestMemory memory;
    applyGuidedWeights(&memory, coefs, luma, weights);
    EXPECT_TRUE(samePlanes(weights, drawPlane<u8>(size, [&](int x, int y) {
                             // The lines are interpolated at half the luma resolution, so each 2 x
                             // 2 block of pixels shares one.
                             const int a = plainInterpolation<i16>(coefs.slope, x / 2, y / 2);
                             const int b = plainInterpolation<i32>(coefs.offset, x / 2, y / 2);
                             return std::clamp((b + a * luma.at(x, y) + 512) >> 10, 0, 128);
                           })));
  }
}

}  // namespace
}  // namespace lowlux::test
