/*
 * Runs protectFaces and combineFaceMasks on a prepared capture and reads the outcome from its
 * personWeight, personProtection and faceArea. protectFaces gets its memory from takeFaceMemory
 * and has to leave the capture without a person when there is no face or no pool. combineFaceMasks
 * merges the person score, a protection mask and the reference luma. Flat planes turn each case
 * into one sum per pixel, and a sharp step shows how far the masks spread.
 */
#include "pipelines/faces/face_protection.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using test::flatPlane;
using test::samePlanes;

constexpr Size kWork{160, 90};

TEST(FaceProtection, WithoutAFaceLeavesTheNeuralMask) {
  test::TestCapture t(kPipelineA, {0, 6});
  t.capture.reference().work = prepareFrameChroma(nullptr, t.capture.reference().image);
  // At 200 the score is above the 128 that combineFaceMasks asks for, so a person would appear
  // here if the masks were combined without a face.
  t.capture.personScore = flatPlane<u8>(kWork, 200);
  protectFaces(t.capture, takeFaceMemory(t.capture).get());
  EXPECT_FALSE(t.capture.hasPerson());
  EXPECT_TRUE(samePlanes(t.capture.personScore, flatPlane<u8>(kWork, 200)));
}

TEST(FaceProtection, IsSkippedWhenItsPoolIsRefused) {
  test::TestMemory memory(0);
  const Image image = *wicken::imageCreate(nullptr, test::TestCapture::kSmallestFrame, kNv21);
  Capture capture(&memory, kPipelineA, {.count = 1, .frames = {image.record}}, image.record, {});
  EXPECT_NO_THROW(protectFaces(capture, takeFaceMemory(capture).get()));
  // One refusal ends the step: nothing further is requested after it.
  EXPECT_EQ(memory.requests(), 1);
  EXPECT_FALSE(capture.hasPerson());
}

TEST(FaceProtection, NeedsBothMasksAndSparesHighlights) {
  // The score must exceed 128 to give a person weight, and the face area needs a protection above
  // 128 as well: 200 with 128 gives weight 128 but area 0. Highlights lower the protection alone:
  // 128 at luma 224, 47 at 236, 0 at 255.
  const struct {
    u8 luma, score, protection, personWeight, personProtection, faceArea;
  } cases[] = {{100, 129, 129, 128, 128, 255}, {100, 128, 255, 0, 0, 0},
               {100, 200, 128, 128, 128, 0},   {224, 200, 255, 128, 128, 255},
               {236, 200, 255, 128, 47, 255},  {255, 200, 255, 128, 0, 255}};
  test::TestCapture t(kPipelineA, {0, 6});
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    t.capture.reference().work.luma = flatPlane(kWork, c.luma);
    t.capture.personScore = flatPlane(kWork, c.score);
    combineFaceMasks(t.capture, flatPlane(kWork, c.protection).view());
    EXPECT_TRUE(samePlanes(t.capture.personWeight, flatPlane(kWork, c.personWeight)));
    EXPECT_TRUE(samePlanes(t.capture.personProtection, flatPlane(kWork, c.personProtection)));
    EXPECT_TRUE(samePlanes(t.capture.faceArea, flatPlane(kWork, c.faceArea)));
  }
}

TEST(FaceProtection, ThePersonFadesOutFurtherThanTheFace) {
  test::TestCapture t(kPipelineA, {0, 6});
  t.capture.reference().work.luma = flatPlane<u8>(kWork, 100);
  // The protection is 255 everywhere, so the fading measured below comes from the score's edge at
  // x = 80.
  t.capture.personScore = test::drawPlane<u8>(kWork, [](int x, int) { return x < 80 ? 255 : 0; });
  combineFaceMasks(t.capture, flatPlane<u8>(kWork, 255).view());
  EXPECT_GT(t.capture.faceArea.at(94, 45), 0);
  EXPECT_EQ(t.capture.faceArea.at(96, 45), 0);
  EXPECT_GT(t.capture.personProtection.at(114, 45), 0);
  EXPECT_EQ(t.capture.personProtection.at(120, 45), 0);
}

}  // namespace
}  // namespace lowlux
