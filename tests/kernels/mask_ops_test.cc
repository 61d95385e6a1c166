/*
 * Checks the in-place mask arithmetic on single rows; in the first test each result is the input
 * of the next operation.
 */
#include "kernels/mask_ops.h"

#include "support/planes.h"

namespace lowlux::test {
namespace {

OwnedPlane<u8> row(const std::vector<u8>& samples) { return planeFromRows<u8>({samples}); }

TEST(MaskOps, ArithmeticSaturates) {
  auto mask = row({0, 100, 200, 255});
  addMask(mask, row({1, 100, 100, 255}).view());
  EXPECT_TRUE(samePlanes(mask, row({1, 200, 255, 255})));
  subtractMask(mask, row({2, 199, 1, 0}).view());
  EXPECT_TRUE(samePlanes(mask, row({0, 1, 254, 255})));
  // Halving rounds up, so 1 stays 1 and 255 becomes 128.
  halvePlane(mask);
  EXPECT_TRUE(samePlanes(mask, row({0, 1, 127, 128})));
  uniteMask(mask, row({5, 0, 200, 127}).view());
  EXPECT_TRUE(samePlanes(mask, row({5, 1, 200, 128})));
}

TEST(MaskOps, MergeChangesOnlyTheRim) {
  auto mask = row({0, 255, 255, 255});
  // Only the last sample changes: its mask is set, the second row is 0 and the third is not. A set
  // second sample or a zero third one keeps the old value.
  mergeMask(mask, row({0, 1, 0, 0}).view(), row({9, 9, 0, 9}).view());
  EXPECT_TRUE(samePlanes(mask, row({0, 255, 255, 9})));
}

}  // namespace
}  // namespace lowlux::test
