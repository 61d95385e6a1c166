/*
 * Checks the generator against the value known for its ten-thousandth draw, and shows how small
 * ranges are cut from a draw.
 */
#include "base/minimal_standard_random.h"

#include <gtest/gtest.h>

namespace lowlux {
namespace {

TEST(MinimalStandardRandom, ReachesThePublishedCheckValue) {
  MinimalStandardRandom random;
  // Makes 9,999 draws, so the next one is the ten-thousandth.
  for (int i = 1; i < 10'000; ++i) random.next();
  EXPECT_EQ(random.next(), 399'268'537u);
}

TEST(MinimalStandardRandom, DrawsFromTheLowBits) {
  MinimalStandardRandom bytes, nibbles;
  for (const u32 expected : {142, 225, 69, 124}) {
    EXPECT_EQ(bytes.below<256>(), expected);
    EXPECT_EQ(nibbles.below<16>(), expected % 16);
  }
}

}  // namespace
}  // namespace lowlux
