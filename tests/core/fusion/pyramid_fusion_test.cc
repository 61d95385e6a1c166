/*
 * Checks weighted pyramid fusion against a recursive model with 64-bit sums, for 16-bit and 32-bit
 * samples. The model fuses the reduced inputs first and then corrects each input by how far the
 * fused coarse picture departs from its own. Small rows worked out by hand pin the rounding.
 */
#include "core/fusion/pyramid_fusion.h"

#include "support/plain_pyramid.h"
#include "support/test_memory.h"

namespace lowlux::test {
namespace {

template <typename T>
using Planes = std::vector<OwnedPlane<T>>;

template <typename T>
std::vector<ConstPlane<T>> viewsOf(const Planes<T>& planes) {
  return {planes.begin(), planes.end()};
}

template <typename T>
OwnedPlane<T> plainFusion(const Planes<T>& inputs, const Planes<T>& weights, int depth) {
  const Size size = inputs[0].size();
  Planes<T> coarse, coarseWeights, expanded;
  for (std::size_t k = 0; k < inputs.size(); ++k) {
    coarse.push_back(plainReduction<T>(inputs[k]));
    coarseWeights.push_back(plainReduction<T>(weights[k]));
    expanded.push_back(plainExpansion<T>(coarse[k], size));
  }
  OwnedPlane<T> base;
  if (depth > 1)
    base = plainExpansion<T>(plainFusion(coarse, coarseWeights, depth - 1).view(), size);
  return drawPlane<T>(size, [&](int x, int y) {
    i64 sum = 0, total = 0;
    for (std::size_t k = 0; k < inputs.size(); ++k) {
      // At the coarsest level nothing is corrected and a plain weighted mean remains; depth 0
      // therefore equals depth 1.
      const i64 change = depth > 1 ? base.at(x, y) - expanded[k].at(x, y) : 0;
      sum += (inputs[k].at(x, y) + change) * weights[k].at(x, y);
      total += weights[k].at(x, y);
    }
    // Adds a half and truncates toward zero, for which total must not be zero.
    return (2 * sum + total) / (2 * total);
  });
}

template <typename T>
void expectPlainFusion(Size size, int count, int depth, int one) {
  Planes<T> inputs, weights;
  Planes<u8> bytes;
  for (int k = 0; k < count; ++k) {
    inputs.push_back(randomPlane<T>(size, 0, 256 * one - 1, k + 1));
    bytes.push_back(randomPlane<u8>(size, 0, 255, k + 100));
    // Half a step on top keeps each weight above zero, as a byte of 0 becomes 8 or 128.
    weights.push_back(
        drawPlane<T>(size, [&](int x, int y) { return bytes[k].at(x, y) * one + one / 2; }));
  }
  TestMemory memory;
  EXPECT_TRUE(samePlanes(fusePyramid<T>(&memory, viewsOf(inputs), viewsOf(bytes), depth),
                         plainFusion(inputs, weights, depth)));
}

TEST(PyramidFusion, MatchesThePlainForm) {
  const struct {
    Size size;
    int count, depth;
  } kCases[] = {
      {{1, 1}, 2, 1}, {{5, 3}, 2, 0}, {{70, 3}, 1, 7}, {{45, 38}, 21, 6}, {{6, 67}, 3, 4}};
  for (const auto& [size, count, depth] : kCases) {
    expectPlainFusion<i16>(size, count, depth, 16);
    expectPlainFusion<i32>(size, count, depth, 256);
  }
}

TEST(PyramidFusion, BlendAddsAHalfAndTruncatesTowardZero) {
  Planes<i32> levels, weights;
  levels.push_back(planeFromRows<i32>({{7, 0, 150, -1, 0}}));
  levels.push_back(planeFromRows<i32>({{9, 100, 151, -2, -5}}));
  weights.push_back(planeFromRows<i32>({{0, 1, 1, 1, 1}}));
  weights.push_back(planeFromRows<i32>({{0, 3, 1, 1, 3}}));
  // Level 0 is both input and output. Where both weights are 0 its value 7 stays; in the last
  // column -15 / 4 + 0.5 is -3.25 and becomes -3.
  pyramidBlendLevels<i32>(nullptr, viewsOf(levels), viewsOf(weights), levels[0]);
  EXPECT_TRUE(samePlanes(levels[0], planeFromRows<i32>({{7, 75, 151, -1, -3}})));
}

TEST(PyramidFusion, WidenedBytesLieInTheMiddleOfTheirSteps) {
  const auto bytes = planeFromRows<u8>({{0, 1, 255}});
  auto q4 = flatPlane<i16>(bytes.size(), 0);
  auto q8 = flatPlane<i32>(bytes.size(), 0);
  widenPlaneQ4(bytes, q4);
  widenPlaneQ8(bytes, q8);
  // A byte of 1 becomes 1 * 16 + 8 = 24 here and 1 * 256 + 128 = 384 below.
  EXPECT_TRUE(samePlanes(q4, planeFromRows<i16>({{8, 24, 4088}})));
  EXPECT_TRUE(samePlanes(q8, planeFromRows<i32>({{128, 384, 65408}})));
}

TEST(PyramidFusion, DepthFollowsTheLongerSide) {
  // The smallest n with 2^n at least the longer side: 500 needs 9, 513 needs 10.
  EXPECT_EQ(pyramidDepth({500, 375}), 9);
  EXPECT_EQ(pyramidDepth({1, 513}), 10);
  EXPECT_EQ(pyramidDepth({2, 2}), 1);
}

}  // namespace
}  // namespace lowlux::test
