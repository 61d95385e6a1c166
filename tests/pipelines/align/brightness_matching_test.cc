/*
 * Paints brightness ramps into small captures, runs matchBrightness and looks at what it leaves in
 * the frames: aligned full-size luma, reduced work planes, mapped luma and the common crop. A ramp
 * turns position into brightness, so a wrong shift shows as a wrong level. The reference is the
 * last frame of each capture, the one with the highest exposure.
 */
#include "pipelines/align/brightness_matching.h"

#include <gtest/gtest.h>

#include "pipelines/test_capture.h"

namespace lowlux {
namespace {

using test::samePlanes;

// A ramp from black to white, `dx` pixels to the right.
OwnedPlane<u8> ramp(Size size, double dx, double gain) {
  return test::drawPlane<u8>(
      size, [=](int x, int) { return gain * std::clamp((x - dx) / 5, 0.0, 255.0); });
}

// Renews the sampled luma together with the image, so that the two show the same picture.
void paint(Frame& frame, double dx, double gain) {
  copyPlane(ramp(sizeOf(frame.image), dx, gain).view(), lumaOf(frame.image));
  frame.sampledLuma = prepareFrameChroma(nullptr, frame.image).luma;
}

TEST(BrightnessMatching, AlignsReducesAndCrops) {
  test::TestCapture t(kPipelineA, {-6, 0, 6});
  Capture& capture = t.capture;
  for (Frame& frame : capture.frames) paint(frame, 0, 0.5);
  Frame& moved = capture.frames[0];
  paint(moved, 40.5, 0.5);
  // The model maps a reduced position of the reference into this frame, an eighth of full size.
  // Vertically 1.002 * y - 2 is negative up to y = 2, which costs 16 rows at the top, while 90
  // maps to 88.2 and costs none at the bottom. Horizontally the right edge loses about 41 columns.
  moved.model = {.A = {1, 0, 0, 1.002}, .t = {40.5 / 8, -2}};
  for (int v = 0; v < 256; ++v) moved.lut[v] = 255 - v;
  fillPlane(chromaOf(moved.image).crop({640, 0, 1280, 360}), 60);
  // Selecting one frame must leave the others without a mapped luma.
  matchBrightness(capture, 2);
  EXPECT_FALSE(capture.frames[2].mappedLuma.empty());
  EXPECT_TRUE(moved.mappedLuma.empty());
  matchBrightness(capture, kAllFrames);

  const Rect crop = capture.cropRect;
  EXPECT_EQ(crop.left, 0);
  EXPECT_NEAR(crop.top, 16, 1);
  EXPECT_NEAR(crop.right, 1280 - 41, 2);
  EXPECT_EQ(crop.bottom, 720);
  EXPECT_TRUE(samePlanes(lumaOf(moved.image).crop(crop), ramp(crop.size(), 0, 0.5), 1));
  EXPECT_NEAR(moved.work.luma.at(80, 45), 64, 1);
  EXPECT_EQ(moved.mappedLuma.at(80, 45), 255 - moved.work.luma.at(80, 45));
  // Column 78 lies left of the painted half, which begins at 640 / 8 = 80. It reads 60 only
  // because alignment fetches it from about column 83.
  EXPECT_EQ(moved.work.u.at(78, 45), 60);
}

TEST(BrightnessMatching, CleansOnlyTheHighlightsOfTheFrameBelowTheReference) {
  test::TestCapture t(kPipelineA, {-6, 0, 6});
  Capture& capture = t.capture;
  const int dark = 500, bright = 1080;
  for (int i = 0; i < 3; ++i) {
    paint(capture.frames[i], 0, i == 2 ? 1 : 0.5);
    // In the reference these columns have levels 500 / 5 = 100 and 1080 / 5 = 216, in the darker
    // frames 50 and 108. Only the second is bright enough for the transfer to act on the added 30.
    for (const int x : {dark, bright}) lumaOf(capture.frames[i].image).at(x, 300) += i < 2 ? 30 : 0;
  }
  matchBrightness(capture);

  EXPECT_NEAR(lumaOf(capture.frames[1].image).at(bright, 300), 108, 5);
  EXPECT_EQ(lumaOf(capture.frames[1].image).at(dark, 300), 50 + 30);
  EXPECT_EQ(lumaOf(capture.frames[0].image).at(bright, 300), 108 + 30);
  EXPECT_TRUE(samePlanes(lumaOf(capture.reference().image), ramp(capture.size, 0, 1)));
}

TEST(BrightnessMatching, OnlyPipelineBCleansTheHighlightsWhenAnotherFrameIsSelected) {
  for (const PipelineTraits* traits : {&kPipelineA, &kPipelineB}) {
    test::TestCapture t(*traits, {-6, 0, 6});
    for (int i = 0; i < 3; ++i) paint(t.capture.frames[i], 0, i == 2 ? 1 : 0.5);
    u8& speck = lumaOf(t.capture.frames[1].image).at(1150, 300);
    // The reference level here is 230, which carries weight in both pipelines, so an unchanged
    // speck in A means that the transfer was not run.
    const u8 before = speck += 30;
    matchBrightness(t.capture, 0);
    EXPECT_EQ(speck < before, traits == &kPipelineB);
  }
}

TEST(BrightnessMatching, ALoneFrameIsReducedAndNotCropped) {
  test::TestCapture t(kPipelineA, {6});
  matchBrightness(t.capture);
  EXPECT_EQ(t.capture.cropRect, Rect::of(t.capture.size));
  EXPECT_TRUE(samePlanes(t.capture.reference().work.luma, test::flatPlane<u8>({160, 90}, 128)));
}

}  // namespace
}  // namespace lowlux
