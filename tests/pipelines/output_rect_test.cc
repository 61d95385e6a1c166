/*
 * Checks finishOutputRect on flat pictures: samples beyond the rounded size must not reach the
 * output, for bursts and still frames, and a burst of pipeline A must report its common area.
 * paintPicture has to run before the call, as it creates the source picture.
 */
#include "pipelines/output_rect.h"

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

// Flat within the rounded size, garbage beyond.
void paintPicture(Capture& capture) {
  capture.picture = *wicken::imageCreate(capture.memory, sizeOf(capture.output), kNv21);
  const ImageRecord painted = withSize(capture.picture.record, capture.size);
  fillPlane(lumaOf(painted), 40);
  fillPlane(chromaOf(painted), 90);
}

TEST(FinishOutputRect, NeverShowsWhatWasNotPainted) {
  for (const ListType type : {ListType::kBurst, ListType::kStillFrames}) {
    test::TestCapture t(kPipelineB, {6, 6}, {}, {1295, 2007}, kNv21, type);
    paintPicture(t.capture);
    ASSERT_EQ(finishOutputRect(t.capture), kOk);

    const Plane<u8> luma = lumaOf(t.capture.output), chroma = chromaOf(t.capture.output);
    EXPECT_TRUE(test::samePlanes(luma, test::flatPlane<u8>(luma.size(), 40)));
    EXPECT_TRUE(test::samePlanes(chroma, test::flatPlane<u8>(chroma.size(), 90)));
  }
}

TEST(FinishOutputRect, ReportsTheCommonAreaWithinItsMargin) {
  test::TestCapture t(kPipelineA, {6, 6}, {}, {1288, 723});
  paintPicture(t.capture);
  Rect reported;
  t.capture.cropRect = {20, 3, 1280, 700};
  t.capture.cropRectOut = &reported;
  ASSERT_EQ(finishOutputRect(t.capture), kOk);
  // The top moves from 3 to 8, while a left of 20 is already past the margin.
  EXPECT_EQ(reported, (Rect{20, 8, 1280, 700}));
  // The output was 128 before the call.
  EXPECT_EQ(lumaOf(t.capture.output).at(0, 0), 40);
}

}  // namespace
}  // namespace lowlux
