/*
 * Compares the 3x3 median with sorting nine samples, first into a separate plane and then in
 * place.
 */
#include "kernels/median.h"

#include <gtest/gtest.h>

#include <array>

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

// The last size is cut into bands.
TEST(MedianFilter3x3, MatchesSortingInPlaceOrNot) {
  for (const Size size : {Size{1, 1}, {1, 5}, {6, 1}, {2, 2}, {3, 3}, {37, 4}, {601, 401}}) {
    auto plane = test::randomPlane<u8>(size, 0, 255);
    const auto expected = test::drawPlane<u8>(size, [&](int x, int y) {
      // The outermost samples are copied unchanged, so planes under three samples wide or high
      // come out as they went in.
      if (x == 0 || y == 0 || x == size.width - 1 || y == size.height - 1) return plane.at(x, y);
      std::array<u8, 9> around;
      for (int i = 0; i < 9; ++i) around[i] = plane.at(x - 1 + i % 3, y - 1 + i / 3);
      std::ranges::sort(around);
      return around[4];
    });
    auto dst = test::flatPlane<u8>(size, 0, 7);
    test::TestMemory memory;
    medianFilter3x3(&memory, plane, dst);
    EXPECT_TRUE(test::samePlanes(dst, expected));
    // Writing over the source must not feed filtered samples into later windows; expected was
    // drawn earlier, from the untouched plane.
    medianFilter3x3(&memory, plane, plane);
    EXPECT_TRUE(test::samePlanes(plane, expected));
  }
}

}  // namespace
}  // namespace lowlux
