/*
 * Checks that a capture without a face gets an empty person score and no portrait, and that a kept
 * portrait mask becomes a softened score.
 */
#include "pipelines/faces/portrait.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

TEST(Portrait, ScoresThePersonSoftlyAndNobodyWithoutAFace) {
  test::TestCapture t(kPipelineA, {0, 6, 6});
  ASSERT_EQ(findPortrait(t.capture), kOk);
  EXPECT_FALSE(t.capture.portrait);
  EXPECT_TRUE(test::samePlanes(t.capture.personScore, test::flatPlane<u8>({160, 90}, 0)));

  const auto right = [](int x, int) { return x < 640 ? 0 : 220; };
  keepPortrait(t.capture, {{}, {}, test::drawPlane<u8>(t.capture.size, right)});
  // Pixel 640 falls on work sample 80. The jump from 0 to 220 is spread over the samples on both
  // sides of it, as 30 and 190.
  EXPECT_TRUE(test::samePlanes(t.capture.personScore.crop({78, 40, 82, 41}),
                               test::planeFromRows<u8>({{0, 30, 190, 220}})));
  // A score alone makes no person.
  EXPECT_FALSE(t.capture.hasPerson());
}

}  // namespace
}  // namespace lowlux
