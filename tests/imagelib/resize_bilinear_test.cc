/*
 * Resizes tiny planes to the size of each expected plane and compares every sample, with and
 * without the prefilter.
 */
#include "imagelib/resample/resize_bilinear.h"

#include <gtest/gtest.h>

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using Rows = std::vector<std::vector<u8>>;

TEST(ResizeBilinear, AlignsCentresRepeatsEdgesAndPrefiltersOnlyWhenBothSidesShrink) {
  Rows peak(5, std::vector<u8>(5));
  peak[2][2] = 90;
  // Two rows stretched to eight put row 2 at 2.5 * 2 / 8 - 0.5 = 0.125, hence 255 / 8 = 32
  // rounded. Shrinking the peak to one sample picks 90, or with the prefilter the 3x3 mean 90 / 9
  // = 10. In the last case only the height shrinks, so the 90 survives.
  const struct {
    Rows src;
    bool prefilter;
    Rows expected;
  } cases[] = {
      {peak, true, peak},
      {{{0}, {255}}, false, {{0}, {0}, {32}, {96}, {159}, {223}, {255}, {255}}},
      {{{0, 100}, {40, 200}}, false, {{0, 25, 75, 100}, {20, 53, 118, 150}, {40, 80, 160, 200}}},
      {{{10, 21, 30, 50}}, false, {{16, 40}}},
      {peak, false, {{90}}},
      {peak, true, {{10}}},
      {peak, true, {{0, 0, 90, 0, 0}}},
  };
  for (const auto& c : cases) {
    test::TestMemory memory;
    const auto expected = test::planeFromRows(c.expected);
    EXPECT_TRUE(test::samePlanes(
        resizeBilinearU8(&memory, test::planeFromRows(c.src).view(), expected.size(), c.prefilter),
        expected));
  }
}

}  // namespace
}  // namespace lowlux::wicken
