/*
 * Checks the filters that work along lines of samples in four directions against plain per-sample
 * models. The variance of a line in the guide decides how much that line counts: flat lines get a
 * large share and busy ones a small share. The models read no sample beyond the border, so results
 * are compared only inside a margin as wide as the reach. The range kernel filter is checked on
 * single rows with results written out.
 */
#include "gloaming/denoise/filters/line_filters.h"

#include "denoise_support.h"
#include "gloaming/denoise/filters/range_kernel_filter.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr Size kSize{45, 30};
constexpr float kStrength = 12;
// Each step and its opposite lie on the same line, so four steps cover eight directions.
constexpr Point<int> kSteps[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}};

// Gives 2 * reach + 1 values with the centre at index reach. Coordinates are not clamped, so the
// caller must keep the line inside the plane.
std::vector<int> lineAt(Plane<u8> plane, Point<int> centre, Point<int> step, int reach) {
  std::vector<int> values;
  for (int k = -reach; k <= reach; ++k) {
    values.push_back(plane.at(centre.x + k * step.x, centre.y + k * step.y));
  }
  return values;
}

int weightOf(const std::vector<int>& line) {
  double spread = 0;
  for (const int a : line) {
    // Half the squared differences over ordered pairs add up to n * n times the variance. The
    // result is thus about 128 * variance / (kStrength + variance): 0 for a flat line, 64 at a
    // variance of 12.
    for (const int b : line) spread += (a - b) * (a - b) / 2.0;
  }
  return static_cast<int>(128 * spread / (line.size() * line.size() * kStrength + spread + 0.001) +
                          0.5);
}

// With d = 128 - weight this is (d * d + d + 8) / 16 + 1. It runs from 1033 at weight 0 down to 1
// at weight 128, so a total of shares cannot be zero.
int shareOf(int weight) { return ((128 - weight) * (128 - weight) - weight + 136) / 16 + 1; }

Rect inset(int margin) { return {margin, margin, kSize.width - margin, kSize.height - margin}; }

TEST(DetailFilterPasses, MatchTheObviousForm) {
  auto level = noisyFields(kSize);
  auto guide = noisyFields(kSize, 2);
  // The margin is 8 because two reaches of 4 add up: centres lie up to four steps away, and the
  // lines through them run four steps further.
  const auto expected = drawPlane<u8>(inset(8).size(), [&](int x, int y) {
    int total = 0, weights = 0, means = 0;
    for (const Point<int> step : kSteps) {
      for (int k = -4; k <= 4; ++k) {
        const Point<int> at = Point{x + 8, y + 8} + step * k;
        const std::vector<int> v = lineAt(level, at, step, 4);
        // The weights 9, 6, 4, 2 and 1 add up to 35 over both sides, and 17 rounds to nearest.
        const int mean = (9 * v[4] + 6 * (v[3] + v[5]) + 4 * (v[2] + v[6]) + 2 * (v[1] + v[7]) +
                          v[0] + v[8] + 17) /
                         35;
        const int weight = weightOf(lineAt(guide, at, step, 4));
        // The line centred on the sample itself counts four times.
        const int share = (k == 0 ? 4 : 1) * shareOf(weight);
        total += share;
        weights += share * weight;
        means += share * mean;
      }
    }
    // The mean weight, out of 128, is the part of the sample that is kept. Where the guide is flat
    // it is 0 and the smoothed mean takes over.
    const int kept = (weights + total / 2) / total;
    return (kept * level.at(x + 8, y + 8) + (128 - kept) * ((means + total / 2) / total) + 64) /
           128;
  });
  auto structure = flatPlane<u8>(kSize, 0);
  auto smoothed = flatPlane<u8>(kSize, 0);
  DetailFilterPassA(nullptr, level, guide, structure, smoothed, kStrength);
  // Pass B writes over level, so the model above has to be drawn first.
  DetailFilterPassB(level, level, structure, smoothed);
  EXPECT_TRUE(samePlanes(level.crop(inset(8)), expected));
}

TEST(DirectionalWeightFilter, MatchesTheObviousForm) {
  auto src = noisyFields(kSize);
  auto guide = noisyFields(kSize, 2);
  const auto expected = drawPlane<u8>(inset(3).size(), [&](int x, int y) {
    int total = 0, means = 0;
    for (const Point<int> step : kSteps) {
      double sum = 0, weights = 0;
      for (const int value : lineAt(src, {x + 3, y + 3}, step, 3)) {
        const double nearness = 1 - 0.0016384 * std::pow(value - src.at(x + 3, y + 3), 2);
        // A difference of 10 weighs 0.836 cubed, or 0.585. From 25 on nearness is negative, and so
        // is its cube, which max turns into 0. The centre weighs 1, so the sum of weights cannot
        // be zero.
        const double weight = std::max(std::pow(nearness, 3), 0.0);
        sum += weight * value;
        weights += weight;
      }
      const int share = shareOf(weightOf(lineAt(guide, {x + 3, y + 3}, step, 3)));
      total += share;
      means += share * static_cast<int>(sum / weights + 0.5);
    }
    return (means + total / 2) / total;
  });
  auto dst = flatPlane<u8>(kSize, 0);
  DirectionalWeightFilter(src, guide, dst, kStrength);
  EXPECT_TRUE(samePlanes(dst.crop(inset(3)), expected));
}

// At strength 100 a difference of 20 weighs 0.332, and one of 37 nothing.
TEST(RangeKernelFilter, AveragesTheNearValuesWithinThreePixels) {
  auto plane = planeFromRows<u8>({{100, 120, 120, 120, 120, 200}});
  RangeKernelFilter(nullptr, plane, plane, 100);
  EXPECT_TRUE(samePlanes(plane, planeFromRows<u8>({{102, 120, 120, 120, 120, 200}})));

  // Where the guide is flat, all values within the radius count alike.
  const auto guide = planeFromRows<u8>({{9, 9, 9, 80, 80, 80}});
  const auto values = planeFromRows<u8>({{0, 60, 90, 30, 10, 20}});
  // The last argument is the range of rows to filter, with its end exclusive.
  RangeKernelRows(guide, values, plane, {.centreWeight = 1, .rangeFactor = -50, .radius = 1},
                  {0, 1});
  EXPECT_TRUE(samePlanes(plane, planeFromRows<u8>({{23, 40, 53, 40, 35, 37}})));
}

}  // namespace
}  // namespace lowlux::gloaming
