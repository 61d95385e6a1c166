/*
 * Pins the colour conversions to fixed values, including how out-of-range results are treated.
 */
#include "kernels/colour.h"

#include <gtest/gtest.h>

namespace lowlux {
namespace {

TEST(Colour, ConvertsToRgb) {
  // This form does not clamp, whereas yuvToRgb12 limits its results to 0 and 4095.
  EXPECT_EQ(yuvToRgbQ15(0, 0, 0), (Rgb{-180, 135, -227}));
  EXPECT_EQ(yuvToRgb12(255, 128, 128), (Rgb{4080, 4080, 4080}));
  EXPECT_EQ(yuvToRgb12(100, 110, 150), (Rgb{2094, 1448, 1089}));
  EXPECT_EQ(yuvToRgb12(200, 0, 255), (Rgb{4095, 2454, 0}));
}

TEST(Colour, ConvertsToYuv) {
  EXPECT_EQ(rgbToYuv12(4080, 4080, 4080), (Yuv{4080, 2048, 2048}));
  // The inverse of the conversion above, with YUV in sixteenths: 1600 = 100 * 16.
  EXPECT_EQ(rgbToYuv12(2094, 1448, 1089), (Yuv{1600, 1760, 2400}));
  EXPECT_EQ(rgbToYuv8(200, 100, 50), (Yuv{124, 86, 182}));
  EXPECT_EQ(rgbToYuv8(300, -200, -250), (Yuv{0, 0, 255}));
}

}  // namespace
}  // namespace lowlux
