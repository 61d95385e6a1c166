/*
 * Checks the 256-bit patch descriptor against one built from plain box sums, and the Hamming
 * distance against bit counts worked out by hand.
 */
#include "core/track/patch_descriptor.h"

#include "core/track/patch_descriptor_pattern.h"
#include "support/planes.h"

namespace lowlux {
namespace {

int boxSum(ConstPlane<u8> plane, int x, int y) { return test::plainWindowSum(plane, x, y, 3, 3); }

TEST(PatchDescriptor, ComparesBoxSumsWithRepeatedEdges) {
  const auto plane = test::randomPlane<u8>({40, 36}, 0, 255);
  for (const auto& [x, y] : {std::pair{0, 0}, {15, 20}, {16, 16}, {24, 20}, {25, 3}, {39, 35}}) {
    PatchDescriptor expected{};
    for (int i = 0; i < 256; ++i) {
      const auto [x1, y1, x2, y2] = kDescriptorPattern[i];
      // Bit i % 8 of byte i / 8 is set if the first sum is strictly greater, so equal sums leave
      // it 0.
      expected[i / 8] |= (boxSum(plane, x + x1, y + y1) > boxSum(plane, x + x2, y + y2)) << i % 8;
    }
    EXPECT_EQ(computePatchDescriptor(plane, x, y), expected) << x << ", " << y;
  }
}

TEST(PatchDescriptor, DistanceCountsDifferingBits) {
  PatchDescriptor ones;
  ones.fill(0xFF);
  EXPECT_EQ(hammingDistance256(ones, {}), 256);
  // 0x81 ^ 0x01 = 0x80 has 1 bit and 0x0F ^ 0x3C = 0x33 has 4.
  EXPECT_EQ(hammingDistance256({0x81, 0x0F}, {0x01, 0x3C}), 5);
}

}  // namespace
}  // namespace lowlux
