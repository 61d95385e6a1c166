/*
 * Paints frames with known shifts and gains and checks that registerFrames finds them as a motion
 * model and a brightness table. Models work in reduced coordinates, an eighth of full size, so a
 * shift of 24 pixels is expected as 3. The captures are merged first, because that creates the
 * witness, and painted afterwards. A measures against the frame below the merged one, B against
 * the merged frame itself.
 */
#include "pipelines/align/registration.h"

#include <gtest/gtest.h>

#include <cmath>

#include "pipelines/align/reference_group.h"
#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using test::TestCapture;

// Random tiles, moved to the right and down.
void paintTiles(Frame& frame, int dx, int dy, double gain) {
  const auto tiles = test::randomPlane<u8>({40, 24}, 20, 240);
  const auto sample = [&](int x, int y) {
    // Adding one tile of 56 keeps the index from going negative for shifts of up to 56 pixels,
    // where division would round towards zero and double a tile.
    return gain * tiles.at((x - dx + 56) / 56, (y - dy + 56) / 56);
  };
  copyPlane(test::drawPlane<u8>(sizeOf(frame.image), sample).view(), lumaOf(frame.image));
}

// Tiles on a long wave, which the tracker can follow very far.
void paintWave(Frame& frame, int dy) {
  const auto sample = [&](int x, int y) {
    const int tile = x / 48 * 7 + (y - dy + 720) / 48 * 13;
    // The texture adds 0 to 40 to a wave between 20 and 200, so the sum stays within a byte.
    return 110 + 90 * std::sin((y - dy - 360) / 130.0) * std::cos(x / 300.0) +
           tile * tile % 31 * 4 / 3;
  };
  copyPlane(test::drawPlane<u8>(sizeOf(frame.image), sample).view(), lumaOf(frame.image));
}

void expectShift(const Frame& frame, double dx, double dy) {
  // The centre of the 160 x 90 work plane; small errors in scale or rotation about it hardly
  // disturb the shift.
  const Position centre = frame.model.map({80, 45});
  EXPECT_NEAR(centre.x - 80, dx, 0.25);
  EXPECT_NEAR(centre.y - 45, dy, 0.25);
}

TEST(Registration, FindsShiftAndBrightnessAgainstEachPipelinesOwnReference) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    TestCapture t(*traits, {0, 6, 6});
    Capture& capture = t.capture;
    ASSERT_EQ(mergeReferenceGroup(capture), kOk);
    paintTiles(capture.frames[0], 0, 0, 0.5);
    paintTiles(capture.frames[1], 24, -8, 1);
    paintTiles(*capture.motionWitness, 8, 16, 1);
    capture.personScore = test::drawPlane<u8>({160, 90}, [](int x, int) { return x; });
    registerFrames(capture);

    if (traits == &kPipelineA) {
      EXPECT_EQ(capture.frames[0].model, MotionModel{});
      expectShift(capture.frames[1], 3, -1);
      expectShift(*capture.motionWitness, 1, 2);
      EXPECT_NEAR(capture.frames[1].lut[160], 80, 4);
      // The score is a ramp in x. A moves it along with the merged frame by 3 columns, so 83
      // arrives in column 80.
      EXPECT_NEAR(capture.personScore.at(80, 45), 83, 1);
    } else {
      expectShift(capture.frames[0], -3, 1);
      // Relative to the merged frame at (3, -1), the witness at (1, 2) lies at (-2, 3).
      expectShift(*capture.motionWitness, -2, 3);
      EXPECT_NEAR(capture.frames[0].lut[80], 160, 8);
      EXPECT_EQ(capture.frames[1].lut[160], 160);
    }
  }
}

TEST(Registration, DoesNotFollowAFrameThatWouldCropThePictureAway) {
  TestCapture t(kPipelineB, {-12, -6, 0, 6, 6});
  ASSERT_EQ(mergeReferenceGroup(t.capture), kOk);
  std::vector<Frame>& frames = t.capture.frames;
  // Shifts of 304 pixels are 38 of the 90 reduced rows and are turned down in either direction,
  // leaving the identity. The 240 pixels of the third frame, 30 rows, are still followed.
  paintWave(frames[0], 304);
  paintWave(frames[1], -304);
  paintWave(frames[2], 240);
  paintWave(frames[3], 0);
  registerFrames(t.capture);
  EXPECT_EQ(frames[0].model, MotionModel{});
  EXPECT_EQ(frames[1].model, MotionModel{});
  expectShift(frames[2], 0, 30);
}

TEST(Registration, FlatFramesAndStillFramesKeepTheIdentity) {
  TestCapture flat(kPipelineA, {6, 6});
  ASSERT_EQ(mergeReferenceGroup(flat.capture), kOk);
  registerFrames(flat.capture);
  // Flat frames offer nothing to track, so the model stays as it was.
  EXPECT_EQ(flat.capture.motionWitness->model, MotionModel{});

  TestCapture still(kPipelineB, {0, 6}, {}, TestCapture::kSmallestFrame, kNv21,
                    ListType::kStillFrames);
  paintTiles(still.capture.frames[0], 0, 0, 0.5);
  paintTiles(still.capture.frames[1], 24, -8, 1);
  // Shift and gain are both there to be found, but still frames are not registered, and the table
  // keeps 80 at 80.
  registerFrames(still.capture);
  EXPECT_EQ(still.capture.frames[0].model, MotionModel{});
  EXPECT_EQ(still.capture.frames[0].lut[80], 80);
}

}  // namespace
}  // namespace lowlux
