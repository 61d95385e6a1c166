/*
 * Gives the reference and the motion witness flat lumas that differ in a known place or by a known
 * amount, runs buildMotionMask and reads the mask back, in which 255 marks motion. The thresholds
 * and the widening differ between the pipelines, and so does the use of the brightness tables.
 */
#include "pipelines/align/motion_mask.h"

#include <gtest/gtest.h>

#include <numeric>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

constexpr Size kWork{160, 90};

// The first marked column, or the width when there is none.
int leftEdgeOfMotion(const PipelineTraits& traits, const Rect& object, u8 contrast) {
  test::TestCapture t(traits, {6});
  Frame& witness = t.capture.motionWitness.emplace();
  for (Frame* frame : {&t.capture.reference(), &witness}) {
    frame->sampledLuma = test::flatPlane<u8>(kWork, 100);
    std::iota(frame->lut.begin(), frame->lut.end(), 0);
  }
  // A reference position x is looked up at x + 4 in the witness, so an object painted from column
  // 64 appears from column 60.
  witness.model.t = {4, 0};
  fillPlane(witness.sampledLuma.crop(object), 100 + contrast);
  buildMotionMask(t.capture);
  // Building the mask uses the witness up.
  EXPECT_FALSE(t.capture.motionWitness);
  // Row 45 crosses the middle of the objects, which span rows 20 to 70.
  const u8* row = t.capture.motionBuffer.row(45);
  return std::find(row, row + kWork.width, 255) - row;
}

TEST(MotionMask, WidensLargeObjectsMoreThanThinOnes) {
  // Once aligned, both begin in column 60.
  const Rect large{64, 20, 114, 70}, thin{64, 20, 68, 70};
  // Contrasts 9 and 10 enclose the threshold of A, while B still ignores 19. In the sums the
  // second number is the widening: 12 columns for the large object, but 6 in A and 10 in B for the
  // one 4 columns wide.
  EXPECT_EQ(leftEdgeOfMotion(kPipelineA, large, 9), kWork.width);
  EXPECT_EQ(leftEdgeOfMotion(kPipelineA, large, 10), 63 - 12);
  EXPECT_EQ(leftEdgeOfMotion(kPipelineA, thin, 30), 59 - 6);
  EXPECT_EQ(leftEdgeOfMotion(kPipelineB, large, 19), kWork.width);
  EXPECT_EQ(leftEdgeOfMotion(kPipelineB, large, 42), 60 - 12);
  EXPECT_EQ(leftEdgeOfMotion(kPipelineB, thin, 49), 59 - 10);
}

TEST(MotionMask, OnlyPipelineBForgivesAChangeOfBrightness) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    test::TestCapture t(*traits, {6});
    Frame& witness = t.capture.motionWitness.emplace();
    t.capture.reference().sampledLuma = test::flatPlane<u8>(kWork, 100);
    witness.sampledLuma = test::flatPlane<u8>(kWork, 150);
    // Both tables send their frame's level to 100. The lumas therefore differ by 50 as sampled and
    // agree once mapped, and only B lets that count.
    t.capture.reference().lut[100] = witness.lut[150] = 100;
    buildMotionMask(t.capture);
    EXPECT_TRUE(test::samePlanes(t.capture.motionBuffer,
                                 test::flatPlane<u8>(kWork, traits == &kPipelineA ? 255 : 0)));
  }
}

}  // namespace
}  // namespace lowlux
