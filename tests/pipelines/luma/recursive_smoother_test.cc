/*
 * Compares RecursiveSmoother with a plain version of the same filter that handles one line at a
 * time. smoothLine runs the recursion both ways along a line, and smoothedLineByLine combines rows
 * and columns in both orders. The results must be equal to the last bit, so the order of the
 * arithmetic and each cut to an integer matter.
 */
#include "pipelines/luma/recursive_smoother.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using namespace test;

constexpr float kStrength = 0.95f;

// Lopsided, so that exchanged arguments show.
float likeness(i32 sample, i32 before) { return 1 / (1 + std::abs(sample - before + 9) / 64.0f); }

// The step is 1 along a row and the pitch along a column.
void smoothLine(i32* first, int count, int step) {
  const auto x = [&](int i) -> i32& { return first[i * step]; };
  const auto next = [](i32 sample, i32 before) {
    const float w = kStrength * likeness(sample, before);
    return static_cast<i32>((1 - w) * sample + w * before);
  };
  // Both runs are completed from the untouched line before the result is written over it.
  std::vector<i32> forward(count, x(0)), backward(count, x(count - 1));
  for (int i = 1; i < count; ++i) forward[i] = next(x(i), forward[i - 1]);
  for (int i = count - 2; i >= 0; --i) backward[i] = next(x(i), backward[i + 1]);
  // The sample itself is part of both runs, hence the subtraction of 2 * x(i).
  for (int i = 0; i < count; ++i) x(i) += (forward[i] + backward[i] - 2 * x(i)) / (1 + kStrength);
}

OwnedPlane<i32> smoothedLineByLine(ConstPlane<i32> src) {
  // One copy goes rows first and the other columns first. The outcome depends on that order, and
  // the mean favours neither.
  OwnedPlane<i32> a = clonePlane(nullptr, src), b = clonePlane(nullptr, src);
  for (int y = 0; y < a.height; ++y) smoothLine(a.row(y), a.width, 1);
  for (int x = 0; x < a.width; ++x) smoothLine(a.data + x, a.height, a.pitch);
  for (int x = 0; x < b.width; ++x) smoothLine(b.data + x, b.height, b.pitch);
  for (int y = 0; y < b.height; ++y) smoothLine(b.row(y), b.width, 1);
  return drawPlane<i32>(src.size(), [&](int x, int y) { return (a.at(x, y) + b.at(x, y)) / 2; });
}

TEST(RecursiveSmoother, EqualsTheFilterRunLineByLine) {
  TestMemory memory;
  // Lines of a single sample have no neighbour to recurse from, and the widths 37 and 21 leave a
  // remainder when columns are handled in groups.
  for (const Size size : {Size{1, 1}, {1, 9}, {9, 1}, {37, 64}, {21, 131}}) {
    auto plane = randomPlane<i32>(size, -100, 1023);
    const auto expected = smoothedLineByLine(plane);
    RecursiveSmoother(&memory, likeness, kStrength).recursiveSmootherRun(plane);
    EXPECT_TRUE(samePlanes(plane, expected));
  }
}

TEST(RecursiveSmoother, LeavesEveryFlatLevelAsItIs) {
  // Each column holds one level from 0 to 1023. In floating point the two shares of a level can
  // add up to slightly less than it, and cutting off the fraction would then lose a step.
  const auto levels = drawPlane<i32>({1024, 5}, [](int x, int) { return x; });
  auto plane = clonePlane(nullptr, levels);
  RecursiveSmoother(nullptr, likeness, kStrength).smoothColumns(plane);
  EXPECT_TRUE(samePlanes(plane, levels));
}

}  // namespace
}  // namespace lowlux
