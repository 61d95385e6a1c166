/*
 * Compares the minimum and maximum filters with a scan of each whole window, into a separate plane
 * for the minimum and in place for the maximum. Calls with no radius or an empty plane must leave
 * the target alone.
 */
#include "kernels/min_max_filter.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using test::samePlanes;

template <typename Better>
OwnedPlane<u8> obviousExtrema(Plane<u8> src, int radius, Better better) {
  return test::drawPlane<u8>(src.size(), [&](int x, int y) {
    // The right and bottom edges are exclusive, hence the + 1. Clipping means no border value
    // enters: at a corner with radius 1 only four samples count.
    const Rect square{x - radius, y - radius, x + radius + 1, y + radius + 1};
    u8 best = src.at(x, y);
    // With std::less this keeps the smaller sample; with std::greater std::min keeps the larger
    // one.
    forEachSample([&](u8 sample) { best = std::min(best, sample, better); },
                  src.crop(square.intersected(Rect::of(src.size()))));
    return best;
  });
}

TEST(MinMaxFilter, GivesTheExtremumOfTheClippedWindow) {
  // Some radii exceed a side of the plane; 9999 on 5x4 makes every result the extremum of the
  // whole plane.
  const std::pair<Size, int> cases[] = {{{1, 1}, 1},   {{9, 1}, 2},    {{1, 9}, 2},
                                        {{15, 15}, 2}, {{16, 16}, 2},  {{70, 41}, 6},
                                        {{40, 7}, 12}, {{5, 4}, 9999}, {{401, 601}, 1}};
  for (const auto& [size, radius] : cases) {
    test::TestMemory memory;
    auto src = test::randomPlane<u8>(size, 0, 255);
    auto dst = test::flatPlane<u8>(size, 0, 5);
    minFilterU8(&memory, src, dst, radius);
    EXPECT_TRUE(samePlanes(dst, obviousExtrema(src, radius, std::less())));

    // This has to come before the in-place call, which overwrites src.
    const auto maxima = obviousExtrema(src, radius, std::greater());
    maxFilterU8(&memory, src, src, radius);
    EXPECT_TRUE(samePlanes(src, maxima));
  }
}

TEST(MinMaxFilter, WritesNothingWithoutARadiusOrAPlane) {
  const auto src = test::flatPlane<u8>({4, 4}, 9);
  auto dst = test::flatPlane<u8>({4, 4}, 5);
  // A radius of 0 is not a plain copy: the target keeps its 5s.
  minFilterU8(nullptr, src, dst, 0);
  maxFilterU8(nullptr, src, dst, -1);
  maxFilterU8(nullptr, src.crop({0, 0, 0, 4}), dst.crop({0, 0, 0, 4}), 1);
  EXPECT_TRUE(samePlanes(dst, test::flatPlane<u8>({4, 4}, 5)));
}

}  // namespace
}  // namespace lowlux
