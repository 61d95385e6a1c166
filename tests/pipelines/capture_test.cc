/*
 * Builds captures from lists of frames without pixels and checks which frames they keep, in which
 * order and at what size.
 */
#include "pipelines/capture.h"

#include <gmock/gmock.h>

namespace lowlux {
namespace {

using testing::ElementsAre;

// Frames without pixels; each carries its place in the caller's list as its pitch.
Capture captureOf(ListType type, const std::vector<float>& evs) {
  const ImageRecord output{kNv21, 4015, 3007, {}, {}};
  FrameList list{.type = type};
  for (const float ev : evs) {
    list.frames[list.count] = output;
    list.frames[list.count].i32Pitch[0] = list.count;
    list.evComp[list.count++] = ev;
  }
  return {nullptr, kPipelineB, list, output, {}};
}

std::vector<int> placesOf(const Capture& capture) {
  std::vector<int> places;
  for (const Frame& frame : capture.frames) places.push_back(frame.image.i32Pitch[0]);
  return places;
}

TEST(Capture, SortsTheFramesStablyAndRoundsTheirSize) {
  const Capture capture = captureOf(ListType::kBurst, {6, -6, 0, 6, -6, 6, 6, 6, 6});
  EXPECT_THAT(placesOf(capture), ElementsAre(1, 4, 2, 0, 3, 5, 6, 7, 8));
  // The first of the frames with the highest exposure is the reference.
  EXPECT_EQ(capture.refIndex, 3);
  EXPECT_EQ(sizeOf(capture.reference().image), (Size{4000, 3000}));
  EXPECT_EQ(sizeOf(capture.output), (Size{4015, 3007}));
}

TEST(Capture, KeepsEightEvenlySpacedStillFramesWithTheFirstEvs) {
  const Capture capture = captureOf(ListType::kStillFrames, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11});
  // The places are the multiples of 11 / 7, rounded: 1.57 gives 2, 3.14 gives 3 and so on up to
  // 11.
  EXPECT_THAT(placesOf(capture), ElementsAre(0, 2, 3, 5, 6, 8, 9, 11));
  // Exposures are not thinned along with the frames: the eight kept ones get the first eight
  // values, so the frame from place 11 carries 7.
  EXPECT_EQ(capture.reference().evComp, 7);
}

}  // namespace
}  // namespace lowlux
