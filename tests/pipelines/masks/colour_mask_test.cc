/*
 * Lights one sample in one frame, runs buildColourMask and checks both the red, green and blue
 * planes it derives and the square it marks around strongly red light. The other samples stay
 * grey, so whatever is marked comes from the lit one.
 */
#include "pipelines/masks/colour_mask.h"

#include "pipelines/test_capture.h"

namespace lowlux::test {
namespace {

TEST(ColourMask, MarksASquareAroundColouredLightsOfTheTwoDarkestFrames) {
  const struct {
    int frameCount, frame;
    u8 luma, v, red;
    bool marked;
  } cases[] = {
      {3, 0, 27, 152, 61, true}, {3, 1, 27, 152, 61, true},    {3, 2, 27, 152, 61, false},
      {1, 0, 27, 152, 61, true}, {3, 0, 26, 152, 60, false},   {3, 0, 30, 154, 66, false},
      {3, 0, 30, 155, 68, true}, {3, 0, 116, 255, 255, false},
  };
  // Red is luma + 1.402 * (v - 128): 27 + 33.6 gives 61. Luma 26 has a higher ratio of red to luma
  // but fails with red 60, so red must also be bright enough. At luma 30 the ratio decides: 66 is
  // too little and 68 suffices.
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TestCapture test(kPipelineA,
                     c.frameCount == 1 ? std::vector{0.f} : std::vector{-2.f, -1.f, 0.f});
    Capture& capture = test.capture;
    const Size size = capture.workSize();
    for (Frame& frame : capture.frames) {
      frame.work = {
          {}, flatPlane<u8>(size, 90), flatPlane<u8>(size, 128), flatPlane<u8>(size, 128)};
    }
    Frame& lit = capture.frames[c.frame];
    lit.work.luma.at(40, 1) = c.luma;
    lit.work.v.at(40, 1) = c.v;

    buildColourMask(capture);

    EXPECT_EQ(lit.colourR.at(40, 1), c.red);
    EXPECT_LT(lit.colourG.at(40, 1), c.luma);
    // With u at its neutral 128, blue equals luma.
    EXPECT_EQ(lit.colourB.at(40, 1), c.luma);
    const auto square = [&](int x, int y) {
      // Five samples wide, but four high: the light is in row 1, so the top border cuts off one
      // row.
      return c.marked && std::abs(x - 40) <= 2 && y <= 3 ? 255 : 0;
    };
    EXPECT_TRUE(samePlanes(capture.colourMask, drawPlane<u8>(size, square)));
  }
}

}  // namespace
}  // namespace lowlux::test
