/*
 * Runs the video pipeline on drawn portraits and compares the masks with the known shape of the
 * person. One handle keeps its state from frame to frame, so tests read its slots to see whether a
 * face was followed, started anew or dropped. The last test refuses memory requests one by one to
 * check that a stream recovers.
 */
#include "facemask/video/video.h"

#include "facemask/context.h"
#include "facemask/scenes.h"
#include "facemask/video/landmark_mask.h"
#include "support/test_memory.h"

namespace lowlux::facemask {
namespace {

class Video : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(FaceMaskCreate(&memory, handle), FaceMaskOk); }

  FaceMaskStatus track(const Portrait& portrait, FaceMaskLandmarkSet points = {},
                       MaskFormat format = MaskFormat::kUv420) {
    // The lists are temporaries that live until this call ends, which is long enough for the views
    // made from them.
    return FaceMaskRunTracked(*handle, portrait.image(format),
                              {std::array{portrait.rect()}, {}, std::array{points}}, mask);
  }

  // Declared before the handle so that it is destroyed after it and can still take back what the
  // handle releases.
  test::TestMemory memory;
  FaceMaskHandle handle;
  MaskPlaneView mask;
};

TEST_F(Video, FollowsAFaceUntilItJumpsOrGoes) {
  // Steps of 3 and 4 pixels continue the same track, so its frame count rises. The jump from -18
  // to 35 starts again at 1.
  for (const auto& [x, frames] : {std::pair{-25, 1}, {-22, 2}, {-18, 3}, {35, 1}}) {
    const Portrait portrait{.shift = {x, 0}};
    ASSERT_EQ(track(portrait), FaceMaskOk);
    EXPECT_GT(portrait.overlap(mask), 0.8) << x;
    EXPECT_EQ(handle->track.slots[0].frames, frames) << x;
  }
  EXPECT_EQ(FaceMaskSlotRelease(*handle, 20), FaceMaskErrState);
  // One face more than the slots can hold is refused as a whole. Slot numbers start at 0, so 20 is
  // already out of range above.
  EXPECT_EQ(FaceMaskRunTracked(*handle, Portrait().image(), {std::vector<FaceRect>(21)}, mask),
            FaceMaskErrState);
  EXPECT_EQ(FaceMaskRunTracked(*handle, Portrait().image(), {}, mask), FaceMaskErrEmptyList);
  // The empty list is an error to the caller, but it still ends the track.
  EXPECT_FALSE(handle->track.slots[0].rect);
}

TEST_F(Video, AFaceKeepsItsSlotWhenTheOneBeforeItGoes) {
  const Portrait left{.shift = {-40, 0}}, right{.shift = {40, 0}};
  // The heads cover columns 16 to 64 and 96 to 144, so they do not touch.
  const auto both = drawImage(MaskFormat::kUv420, Portrait::kSize, [&](MaskPoint pixel) {
    return left.isPerson(pixel) || right.isPerson(pixel) ? kSkin : kWall;
  });
  ASSERT_EQ(FaceMaskRunTracked(*handle, both, {std::array{left.rect(), right.rect()}}, mask),
            FaceMaskOk);
  ASSERT_EQ(track(right), FaceMaskOk);
  // The right face moves from slot 1 to slot 0 and takes its history along. A new track would have
  // a count of 1.
  EXPECT_EQ(handle->track.slots[0].frames, 2);
  EXPECT_FALSE(handle->track.slots[1].rect);
}

TEST_F(Video, GrowsAMaskFromLandmarks) {
  const Portrait portrait;
  const std::vector<MaskPoint> points = portrait.landmarks(95);
  handle->track.landmarkMode = true;
  using enum MaskFormat;
  for (const MaskFormat format :
       {kPacked422, kVu420, kUv420, kPlanar420, kSemiPlanar422, kPlanar422}) {
    // Without this, the same face in the same place would continue the last format's track instead
    // of being built from nothing.
    FaceMaskResetSlots(*handle);
    ASSERT_EQ(track(portrait, points, format), FaceMaskOk) << int(format);
    EXPECT_GT(portrait.overlap(mask), 0.8) << int(format);
  }

  const auto wall = drawImage(MaskFormat::kYuv444, mask.size(), [](MaskPoint) { return kWall; });
  // The landmarks are good but the image is all wall, so the failure comes from the colours. The
  // next call fails on its six points instead.
  EXPECT_EQ(FaceMaskBuildFromLandmarks(nullptr, wall, {portrait.box(), 0, points}, mask),
            FaceMaskErrNoSkin);
  EXPECT_EQ(FaceMaskBuildFromLandmarks(nullptr, wall,
                                       {portrait.box(), 0, std::span(points).first(6)}, mask),
            FaceMaskErrBadValue);
}

TEST_F(Video, MapsSkinAndDistrustsWhatIsNew) {
  ASSERT_EQ(FaceMaskSkinMapSmoothed(*handle, Portrait().image(), mask), FaceMaskOk);
  EXPECT_GT(Portrait().overlap(mask), 0.9);
  ASSERT_EQ(FaceMaskSkinMapSmoothed(*handle, Portrait{.shift = {50, 0}}.image(), mask), FaceMaskOk);
  // This pixel is in the moved face but was wall in the first frame. Its value is cut to a quarter
  // of 255, which is 63.
  EXPECT_EQ(mask.at(130, 90), 63);
  mask = {};
  ASSERT_EQ(
      FaceMaskSkinMap(*handle, OwnedMaskImage(nullptr, MaskFormat::kVu420, {1920, 1080}), mask),
      FaceMaskOk);
  // A large image gets a smaller map, here one third in each direction.
  EXPECT_EQ(mask.size(), (Size{640, 360}));
}

TEST(VideoMemory, AFrameReportsEveryRefusedRequestAndTheStreamGoesOn) {
  const Portrait portrait;
  const OwnedMaskImage image = portrait.image();
  const std::array rects{portrait.rect()};
  // Each round refuses a later request, until one round gets through both frames without a refusal
  // and ends the loop.
  for (int request = 0;; ++request) {
    test::TestMemory memory(request);
    FaceMaskHandle handle;
    ASSERT_EQ(FaceMaskCreate(&memory, handle), FaceMaskOk);
    MaskPlaneView mask;
    // The first frame builds the mask, the second updates it.
    for (int frame = 0; frame < 2; ++frame) {
      // hasRefused stays true once set, so only a change during this call marks the frame that
      // must fail. The other frame has to succeed on the same handle.
      const bool refusedBefore = memory.hasRefused();
      const auto status = FaceMaskRunTracked(*handle, image, {rects}, mask);
      ASSERT_EQ(status, memory.hasRefused() != refusedBefore ? FaceMaskErrNoMemory : FaceMaskOk)
          << request;
    }
    if (memory.hasRefused()) continue;
    EXPECT_EQ(handle->track.slots[0].frames, 2);
    break;
  }
}

}  // namespace
}  // namespace lowlux::facemask
