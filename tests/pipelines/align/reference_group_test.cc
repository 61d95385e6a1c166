/*
 * Follows the brightest frames of a burst through mergeReferenceGroup, which turns them into one
 * frame and sets one of them aside as the motion witness. Around that it checks the refusals, the
 * denoising of the frame below and the parameters handed to the engine.
 */
#include "pipelines/align/reference_group.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using test::TestCapture;

// The frames below rise in steps of 6 up to 0 and the group follows at 6: bracket(2, 1) gives -6,
// 0, 6.
std::vector<float> bracket(int below, int group) {
  std::vector<float> evs(below + group, 6);
  for (int i = 0; i < below; ++i) evs[i] = 6.0f * (i + 1 - below);
  return evs;
}

TEST(ReferenceGroup, BecomesOneFrameAndLeavesAWitness) {
  const struct {
    const PipelineTraits& traits;
    // The witness is a place in the whole list. A takes the last frame of the group in these
    // cases. B does so for small groups, but of the six frames at places 1 to 6 it takes the one
    // at 4.
    int below, group, witness;
  } cases[] = {{kPipelineA, 4, 2, 5},  {kPipelineB, 4, 2, 5}, {kPipelineA, 1, 6, 6},
               {kPipelineB, 1, 6, 4},  {kPipelineA, 0, 3, 2}, {kPipelineB, 0, 3, 2},
               {kPipelineA, 4, 16, 19}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.below << " + " << c.group);
    TestCapture t(c.traits, bracket(c.below, c.group));
    // Noted before the merge, which rearranges the frames. Equal pointers afterwards show that the
    // witness kept that frame's own pixels.
    const u8* witnessPixels = t.capture.frames[c.witness].image.ppu8Plane[0];
    ASSERT_EQ(mergeReferenceGroup(t.capture), kOk);
    EXPECT_EQ(t.capture.activeCount(), c.below + 1);
    EXPECT_EQ(t.capture.motionWitness.value().image.ppu8Plane[0], witnessPixels);
  }
}

TEST(ReferenceGroup, NeedsTwoFramesOfABurstAndLeavesStillFramesAlone) {
  // One frame at the highest exposure is no group, so a burst like this is refused.
  TestCapture lone(kPipelineA, bracket(2, 1));
  EXPECT_EQ(mergeReferenceGroup(lone.capture), kInvalidArgument);

  // Two frames share the highest exposure here, yet all three stay active, since still frames are
  // not merged.
  TestCapture still(kPipelineB, bracket(1, 2), {}, TestCapture::kSmallestFrame, kNv21,
                    ListType::kStillFrames);
  EXPECT_EQ(mergeReferenceGroup(still.capture), kOk);
  EXPECT_EQ(still.capture.activeCount(), 3);
}

TEST(ReferenceGroup, DenoisesTheFrameBelowInPipelineAOnly) {
  CoreParams params{};
  params.lBlockDenoiseSigma = 20;
  const auto noise = test::randomPlane<u8>(TestCapture::kSmallestFrame, 118, 138);
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    TestCapture t(*traits, bracket(1, 2), params);
    const Plane<u8> below = lumaOf(t.capture.frames[0].image);
    copyPlane(noise, below);
    ASSERT_EQ(mergeReferenceGroup(t.capture), kOk);
    const Rect middle{100, 100, 300, 300};
    if (traits == &kPipelineA) {
      // The noise lies evenly around 128, so a denoised plane comes close to flat 128. The edges
      // of the picture are left out of the comparison.
      EXPECT_TRUE(test::samePlanes(below.crop(middle), test::flatPlane<u8>({200, 200}, 128), 3));
    } else {
      EXPECT_TRUE(test::samePlanes(below, noise));
    }
  }
}

TEST(ReferenceGroup, TellsTheEngineOfThePortraitAndUsesItUp) {
  CoreParams params{};
  params.lLumaDenoiseStrength = 7;
  params.lLumaDenoiseStrength2 = 3;
  params.lChromaDenoiseStrength = 9;
  params.lLearnedFilterSet = 1;
  TestCapture t(kPipelineA, bracket(1, 2), params);
  t.capture.portrait = {
      {80, 160, 320, 400},
      OrientationCode::k270,
      test::drawPlane<u8>(t.capture.size, [](int x, int) { return x < 640 ? 0 : 220; })};

  const gloaming::GloamingParams group = paramsForGroup(t.capture);
  EXPECT_EQ(group.face.rect.bottom, 400);
  EXPECT_EQ(group.face.orientation, OrientationCode::k270);
  EXPECT_EQ(group.alignMode, 1);
  EXPECT_EQ(group.lumaDenoiseStrength, 7);
  // The frame below starts from the group's parameters but takes the second luma strength, 3
  // instead of 7, and goes without the learned filter that was asked for.
  const gloaming::GloamingParams below = paramsForFrameBelow(t.capture, group);
  EXPECT_EQ(below.lumaDenoiseStrength, 3);
  EXPECT_EQ(below.chromaDenoiseStrength, 9);
  EXPECT_EQ(below.learnedFilterSet, 0);

  ASSERT_EQ(mergeReferenceGroup(t.capture), kOk);
  // The portrait serves this one merge and is cleared by it, so the parameters have to be read
  // before.
  EXPECT_FALSE(t.capture.portrait);
}

}  // namespace
}  // namespace lowlux
