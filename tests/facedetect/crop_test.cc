/*
 * Checks how a part of an image becomes the float planes that a network takes: reading each pixel
 * format, turning and mirroring, stretching grey, and widening a box to the input's shape. Most
 * tests go through `cropped`, which fills its planes with -1 first, so samples that were never
 * written show up. Crops are given as fractions of the image, and what lies outside it comes out
 * as 0.
 */
#include "facedetect/crop.h"

#include <gmock/gmock.h>

#include "support/planes.h"

namespace lowlux::facedetect {
namespace {

using testing::Each;
using testing::ElementsAre;
using Floats = std::vector<float>;
using Bytes = std::vector<u8>;

constexpr FaceBox kWhole{0, 0, 1, 1};

Floats cropped(const ImageRecord& image, const FaceBox& crop, Size size, ColourMode mode,
               CropRotation rotation = CropRotation::kNone) {
  Floats planes(size.area() * (mode == ColourMode::kGrey ? 1 : 3), -1);
  EXPECT_EQ(FaceCropConvertResize(image, crop, {planes.data(), size, rotation, mode}), kOk);
  return planes;
}

// Planes without padding, so that the sanitizer sees a step beyond them.
ImageRecord imageOf(PixelFormat format, Size size, std::vector<Bytes>& planes) {
  // Each pitch is the plane's bytes over its rows, so there is no slack at the end of a row: 8
  // luma bytes in 2 rows give 4.
  ImageRecord image{format, size.width, size.height, {}, {}};
  for (int i = 0; i < std::ssize(planes); ++i) {
    image.ppu8Plane[i] = planes[i].data();
    image.i32Pitch[i] = planes[i].size() / layoutOf(format)->rows(i, size.height);
  }
  return image;
}

TEST(FaceCrop, ReadsTheLastPixelOfEveryFormat) {
  const Floats rgb = {10, 20, 30};
  // In the order blue, green, red. The high V carries red past 255, where it is cut off.
  const Floats yuv = {14, 60, 255};  // Y 128, U 64, V 255
  struct {
    PixelFormat format;
    Size size;
    std::vector<Bytes> planes;
    Floats bgr;
  } cases[] = {
      {kBgr24, {2, 1}, {{1, 1, 1, 10, 20, 30}}, rgb},
      {kRgb24, {2, 1}, {{1, 1, 1, 30, 20, 10}}, rgb},
      {kBgra32, {2, 1}, {{1, 1, 1, 1, 10, 20, 30, 1}}, rgb},
      {kRgba32, {2, 1}, {{1, 1, 1, 1, 30, 20, 10, 1}}, rgb},
      {kGray8, {2, 1}, {{1, 9}}, {9, 9, 9}},
      {kYuyv, {2, 2}, {{1, 1, 1, 1, 1, 64, 128, 255}}, yuv},
      {kNv12, {4, 2}, {{1, 1, 1, 1, 1, 1, 1, 128}, {1, 1, 64, 255}}, yuv},
      {kNv21, {2, 4}, {{1, 1, 1, 1, 1, 1, 1, 128}, {1, 1, 255, 64}}, yuv},
      // The last pixel of an odd size has no chroma of its own.
      {kYuyv, {3, 1}, {{1, 64, 1, 255, 128, 1}}, yuv},
      {kI420, {3, 3}, {{1, 1, 1, 1, 1, 1, 1, 1, 128}, {64}, {255}}, yuv},
      {kYv12, {3, 3}, {{1, 1, 1, 1, 1, 1, 1, 1, 128}, {255}, {64}}, yuv},
  };
  for (auto& [format, size, planes, bgr] : cases) {
    SCOPED_TRACE(format);
    const ImageRecord image = imageOf(format, size, planes);
    // Falls into the last pixel for sides from 1 to 4: 0.875 * 2 = 1.75 is in pixel 1 and 0.875 *
    // 4 = 3.5 in pixel 3. The other pixels hold ones, so reading a wrong one changes the result.
    const FaceBox last{0.875f, 0.875f, 0.9375f, 0.9375f};
    EXPECT_TRUE(isCroppable(format));
    EXPECT_EQ(cropped(image, last, {1, 1}, ColourMode::kBgr), bgr);
    EXPECT_THAT(cropped(image, last, {1, 1}, ColourMode::kRgb),
                ElementsAre(bgr[2], bgr[1], bgr[0]));
  }
}

TEST(FaceCrop, TurnsAndMirrors) {
  auto plane = test::planeFromRows<u8>({{1, 2, 3}, {4, 5, 6}});
  // Codes 1 to 3 turn clockwise by that many quarters. Codes 4 to 7 mirror left to right first and
  // then turn by the code less 4. Code 8 keeps only the last pixel, 6, and leaves zeros.
  const Floats byCode[] = {{1, 2, 3, 4, 5, 6}, {4, 1, 5, 2, 6, 3}, {6, 5, 4, 3, 2, 1},
                           {3, 6, 2, 5, 1, 4}, {3, 2, 1, 6, 5, 4}, {6, 3, 5, 2, 4, 1},
                           {4, 5, 6, 1, 2, 3}, {1, 4, 2, 5, 3, 6}, {6, 0, 0, 0, 0, 0}};
  for (int code = 0; code < std::ssize(byCode); ++code) {
    Floats planes =
        cropped(grayImageOf(plane), kWhole, {3, 2}, ColourMode::kBgr, CropRotation{code});
    // A grey source gives three equal planes, and the first is enough.
    planes.resize(6);
    EXPECT_EQ(planes, byCode[code]) << code;
  }
  // The last of many rows stays, too.
  auto tall = test::drawPlane<u8>({1, 200}, [](int, int y) { return y; });
  EXPECT_EQ(
      cropped(grayImageOf(tall), kWhole, tall.size(), ColourMode::kBgr, CropRotation{8}).front(),
      199);
}

TEST(FaceCrop, StretchesGreyOverWhatLiesInTheImage) {
  // Only pixels inside the image set the darkest and brightest value. From 10 to 20, the 12
  // becomes (12 - 10) * 255 / 10 = 51. A crop with two equal pixels has no range and gives the
  // middle, 127.5; empty, distant and endless crops give zeros.
  auto plane = test::planeFromRows<u8>({{10, 12, 20, 20}});
  const struct {
    FaceBox crop;
    Floats expected;
  } cases[] = {
      {kWhole, {0, 51, 255, 255}},
      {{0.5f, 0, 1.5f, 1}, {127.5f, 127.5f, 0, 0}},
      {{-0.5f, 0, 0.5f, 1}, {0, 0, 0, 255}},
      {{2, 0, 3, 1}, {0, 0, 0, 0}},
      {{0, -3, 1, -2}, {0, 0, 0, 0}},
      {{0.5f, 0, 0.5f, 1}, {0, 0, 0, 0}},
      {{-1e30f, NAN, INFINITY, 1}, {0, 0, 0, 0}},
  };
  for (const auto& [crop, expected] : cases) {
    EXPECT_EQ(cropped(grayImageOf(plane), crop, {4, 1}, ColourMode::kGrey), expected) << crop.left;
  }

  // White is 254 and red 76, as each term is rounded down.
  std::vector<Bytes> bgr = {{0, 0, 0, 0, 0, 255, 255, 255, 255}};
  EXPECT_FLOAT_EQ(cropped(imageOf(kBgr24, {3, 1}, bgr), kWhole, {3, 1}, ColourMode::kGrey)[1],
                  76 * (255.0f / 254));
  // Two pixels of two bytes each. The darker goes to 0 and the brighter to 255 in all three
  // planes, so this depth is stretched even when colours are asked for.
  std::vector<Bytes> deep = {{0, 1, 0, 3}};
  EXPECT_THAT(cropped(imageOf(kGray16, {2, 1}, deep), kWhole, {2, 1}, ColourMode::kRgb),
              ElementsAre(0, 255, 0, 255, 0, 255));
}

TEST(FaceCrop, RefusesUnknownModesAndFormats) {
  std::vector<Bytes> planes = {{1, 2, 3}};
  Floats out(3, -1);
  // An unknown mode is refused before anything is written, so the -1 stays. An unsupported format
  // is refused only after the output was cleared to 0.
  CropTarget target{out.data(), {1, 1}, CropRotation::kNone, ColourMode{3}};
  EXPECT_EQ(FaceCropConvertResize(imageOf(kBgr24, {1, 1}, planes), kWhole, target),
            kInvalidArgument);
  EXPECT_THAT(out, Each(-1));
  target.colourMode = ColourMode::kBgr;
  EXPECT_EQ(FaceCropConvertResize(imageOf(kYuv24, {1, 1}, planes), kWhole, target), kUnsupported);
  EXPECT_THAT(out, Each(0));
}

TEST(FaceCrop, EnlargesAndPadsToTheInputsShape) {
  auto plane = test::flatPlane<u8>({128, 64}, 7);
  FaceTensor tensor = FaceTensorCreate(nullptr, 1, {3, 8, 8});
  const CropRotation none{};
  // The 128 by 64 image fills half of a square input: at the top when not centred, else in the
  // middle, with 32 of 64 samples inside. In the last case an 8 by 16 box becomes a square of 16,
  // doubled to 32 about 64, 32, so it spans 48 to 80 of 128, or 0.375 to 0.625.
  const struct {
    FaceBox rect;
    CropSettings settings;
    float enlarge;
    FaceBox crop;
    int samplesInImage;
  } cases[] = {
      {{0, 0, 128, 64}, {.centred = false}, 1, {0, 0, 1, 2}, 32},
      {{0, 0, 128, 64}, {}, 1, {0, -0.5f, 1, 1.5f}, 32},
      {{0, 0, 128, 64}, {.padMode = PadMode::kStretch}, 1, kWhole, 64},
      {{60, 24, 68, 40}, {}, 2, {0.375f, 0.25f, 0.625f, 0.75f}, 64},
  };
  for (const auto& [rect, settings, enlarge, expected, samples] : cases) {
    FaceBox crop;
    ASSERT_EQ(FaceCropToInputs(grayImageOf(plane), {&rect, 1}, {&none, 1}, settings, enlarge,
                               {&tensor, 1}, {&crop, 1}),
              kOk);
    EXPECT_EQ(crop, expected);
    EXPECT_EQ(std::ranges::count(tensor.values, 7), 3 * samples);
  }
}

}  // namespace
}  // namespace lowlux::facedetect
