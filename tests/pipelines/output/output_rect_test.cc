/*
 * Checks how finishOutputRect takes the composed picture to the output. A burst either reports its
 * valid rectangle through cropRectOut and keeps its scale, or has that rectangle enlarged to the
 * output; still frames are enlarged even with cropRectOut set. paintPicture prepares the source
 * and has to run first, with known samples only within capture.size, so that unpainted ones would
 * show.
 */
#include "pipelines/output/output_rect.h"

#include "imagelib/resample/crop_and_scale.h"
#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

// Flat within the rounded size, garbage beyond. Of an odd width, the last chroma pair is cut.
void paintPicture(Capture& capture) {
  capture.picture = withSize(capture.spareImage(), sizeOf(capture.output));
  capture.picture.i32Pitch[1] = capture.output.i32Width;
  ImageRecord painted = withSize(capture.picture, capture.size);
  fillPlane(lumaOf(painted), 40);
  fillPlane(chromaOf(painted), 90);
}

TEST(FinishOutputRect, NeverShowsWhatWasNotPainted) {
  using enum ListType;
  Rect reported;
  const struct {
    ListType type;
    Rect* cropRectOut;
  } cases[] = {{kBurst, nullptr}, {kBurst, &reported}, {kStillFrames, nullptr}};
  for (const auto& [type, cropRectOut] : cases) {
    test::TestCapture t(kPipelineB, {6, 6}, {}, {1295, 2007}, kNv21, type);
    t.capture.cropRectOut = cropRectOut;
    paintPicture(t.capture);
    ASSERT_EQ(finishOutputRect(t.capture), kOk);

    // Read after the call, which may have reduced the output's size.
    const Plane<u8> luma = lumaOf(t.capture.output), chroma = chromaOf(t.capture.output);
    EXPECT_TRUE(test::samePlanes(luma, test::flatPlane<u8>(luma.size(), 40)));
    EXPECT_TRUE(test::samePlanes(chroma, test::flatPlane<u8>(chroma.size(), 90)));
  }
}

TEST(FinishOutputRect, LeavesAnUncroppedPictureOfPipelineAAtItsRoundedSize) {
  test::TestCapture t(kPipelineA, {6, 6}, {}, {1288, 723});
  // Taken before the call, so it keeps the full 1288 x 723 and can look at column 1280 afterwards,
  // which still has the grey 128 of the new capture.
  const Plane<u8> luma = lumaOf(t.capture.output);
  Rect reported;
  t.capture.cropRectOut = &reported;
  paintPicture(t.capture);
  ASSERT_EQ(finishOutputRect(t.capture), kOk);
  EXPECT_EQ(sizeOf(t.capture.output), (Size{1280, 720}));
  EXPECT_EQ(luma.at(1279, 719), 40);
  EXPECT_EQ(luma.at(1280, 719), 128);
}

TEST(FinishOutputRect, EnlargesTheValidPartOrReportsIt) {
  using enum ListType;
  const struct {
    ListType type;
    Size size;
    // In the burst rows the left and top end up at 8 or more and the bottom at 712 or less: a top
    // of 3 becomes 8, while 20 and 9 stay.
    Rect common, valid;
  } cases[] = {
      {kBurst, {1280, 720}, {0, 0, 1280, 720}, {8, 8, 1272, 712}},
      {kBurst, {1288, 723}, {20, 3, 1200, 700}, {20, 8, 1208, 700}},
      {kBurst, {1295, 720}, {0, 9, 1280, 720}, {8, 9, 1280, 712}},
      {kStillFrames, {1288, 723}, {20, 3, 1200, 700}, {8, 3, 1280, 720}},
  };
  for (auto c : cases) {
    SCOPED_TRACE(c.size.width);
    test::TestCapture t(kPipelineB, {6, 6}, {}, c.size, kNv21, c.type);
    ImageRecord& picture = t.capture.picture;
    paintPicture(t.capture);
    // Noise in place of the flat luma, since a flat picture would look the same when shifted or
    // scaled wrongly.
    copyPlane(test::randomPlane<u8>(c.size, 0, 255).view(), lumaOf(picture));
    t.capture.cropRect = c.common;

    Rect reported;
    t.capture.cropRectOut = &reported;
    if (c.type == kBurst) {
      ASSERT_EQ(finishOutputRect(t.capture), kOk);
      EXPECT_EQ(reported, c.valid);
      const Rect painted = Rect::of(t.capture.size);
      EXPECT_TRUE(
          test::samePlanes(lumaOf(t.capture.output).crop(painted), lumaOf(picture).crop(painted)));
      // The same capture runs again, now with nowhere to report to, and has to enlarge instead.
      t.capture.cropRectOut = nullptr;
    }

    ASSERT_EQ(finishOutputRect(t.capture), kOk);
    Image expected = *wicken::imageCreate(nullptr, c.size, kNv21);
    ASSERT_EQ(wicken::cropAndScale(nullptr, picture, expected.record, c.valid), kOk);
    EXPECT_TRUE(test::samePlanes(lumaOf(t.capture.output), lumaOf(expected.record)));
  }
}

}  // namespace
}  // namespace lowlux
