/*
 * Checks how frameListOf fills in exposure values and limits the count, and that checkBurst
 * accepts uneven frames.
 */
#include "api/burst.h"

#include <gmock/gmock.h>

#include "exports/camera.h"

namespace lowlux::test {
namespace {

std::vector<float> evsAfterTheDoor(std::vector<float> evs) {
  const FrameList list = frameListOf(Burst(evs, {2, 2}).list());
  return {list.evComp.begin(), list.evComp.begin() + list.count};
}

TEST(Burst, OnlyABurstWithoutAnyEvGetsTheUsualBracket) {
  using testing::ElementsAre;
  // Negative zero and 1e-9 still count as no EV, while 1e-7 below is one and keeps the burst as
  // given.
  EXPECT_THAT(evsAfterTheDoor({0, -0.f, 1e-9f, 0, 0, 0}), ElementsAre(-18, -12, -6, 0, 6, 6));
  EXPECT_THAT(evsAfterTheDoor({0, 0, 1e-7f}), ElementsAre(0, 0, 1e-7f));
  // One frame above the limit of 20 is cut off.
  EXPECT_THAT(evsAfterTheDoor(std::vector<float>(21)), testing::SizeIs(20));
}

TEST(Burst, OddSizesMixedPitchesAndAFrameAsOutputAreSound) {
  Burst burst(std::vector<float>(20), {33, 17, 0, 0, CRV_LX_FORMAT_NV12});
  burst.frames[1] = CameraImage({33, 17, 7, 31, CRV_LX_FORMAT_NV12});
  const FrameList list = frameListOf(burst.list());
  EXPECT_EQ(checkBurst(list, list.frames[1]), kOk);
}

}  // namespace
}  // namespace lowlux::test
