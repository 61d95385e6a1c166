/*
 * Checks that angles and codes convert both ways, with 270 before 180 in the codes, and that other
 * angles give no code.
 */
#include "base/orientation.h"

#include <gtest/gtest.h>

namespace lowlux {
namespace {

TEST(Orientation, CodesAreNotInTheOrderOfTheirAngles) {
  for (const auto& [degrees, code] : {std::pair{0, 1}, {90, 2}, {270, 3}, {180, 4}}) {
    EXPECT_EQ(orientationOf(degrees), OrientationCode{code});
    EXPECT_EQ(degreesOf(OrientationCode{code}), degrees);
  }
  EXPECT_FALSE(orientationOf(45));
}

}  // namespace
}  // namespace lowlux
