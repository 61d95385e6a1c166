/*
 * Checks colour conversion, repacking, cropping and shrinking of images in many pixel layouts.
 * Scenes are drawn from a formula, passed through the code under test and read back with colourAt,
 * which hides the layout. Where sampling matters the scene is `position`, whose colours tell which
 * source pixel each result came from.
 */
#include "facemask/image/colour_kernels.h"
#include "facemask/image/draw_face.h"
#include "facemask/image/resampling.h"
#include "facemask/scenes.h"

namespace lowlux::facemask {
namespace {

using enum MaskFormat;

// Within 16 by 16 pixels the first channel is unique: (5, 7) gives 5 + 16 * 7 = 117. The other two
// carry x and y, so luma and chroma can be traced to different source pixels.
Colour position(MaskPoint p) { return {u8(p.x + 16 * p.y), u8(p.x), u8(p.y)}; }
Colour colourAt(const MaskImage& image, MaskPoint p) { return image.components().colour(p); }

TEST(ColourKernels, EveryLayoutTakesAColourThereAndBack) {
  const std::pair<BgrToYuvKernel, YuvToBgrKernel> kernels[] = {
      {MaskBgrToYuv444, MaskYuv444ToBgr},      {MaskBgrToYuv444Planar, MaskYuv444PlanarToBgr},
      {MaskBgrToYuyv, MaskYuyvToBgr},          {MaskBgrToNv16, MaskNv16ToBgr},
      {MaskBgrToI422, {kI422Layout}},          {MaskBgrToI420, MaskI420ToBgr},
      {MaskBgrToNv12, MaskNv12ToBgr},          {MaskBgrToNv21, MaskNv21ToBgr},
      {MaskBgrToYuvBlock8, MaskYuvBlock8ToBgr}};
  // The colours meet at an even column, so no chroma pair mixes them. The odd width leaves column
  // 16 without a partner.
  const auto bgr = drawImage(kBgr, {17, 3}, [](MaskPoint p) {
    return p.x < 10 ? Colour{255, 0, 0} : Colour{0, 255, 0};
  });
  for (const auto& [there, back] : kernels) {
    u8 bytes[3][3 * 64] = {};
    const PlaneSet yuv{{bytes[0], bytes[1], bytes[2]}, {64, 64, 64}};
    const OwnedMaskImage again(nullptr, kBgr, bgr.size);
    there(bgr.planeSet(), yuv, bgr.size);
    back(yuv, again.planeSet(), bgr.size);
    // Blue has luma 0.114 * 255 = 29, and green below has 0.587 * 255 = 150.
    EXPECT_EQ(Components(there.layout, yuv).colour({9, 1}), (Colour{29, 255, 107}));
    EXPECT_EQ(Components(there.layout, yuv).colour({10, 1}), (Colour{150, 44, 21}));
    EXPECT_LE(squaredDistance(colourAt(again, {15, 1}), {0, 255, 0}), 2);
    // Layouts that halve chroma across skip the unpaired last column, so its green stays 0 there
    // and is written in the others.
    EXPECT_EQ(colourAt(again, {16, 2})[1] == 0, there.layout.xShift == 1);
  }
}

TEST(ColourKernels, KeepTheirByteOrderAndRounding) {
  const auto bgr = drawImage(kBgr, {8, 1}, [](MaskPoint p) {
    return p.x % 2 ? Colour{255, 255, 255} : Colour{0, 0, 255};
  });
  u8 bytes[24] = {};
  const PlaneSet out{{bytes}, {24}};
  // The source is in blue, green, red order but is read as red first, so the red pixel gets the
  // luma of blue, 29 instead of 76.
  MaskRgbToLuma(bgr.planeSet(), out, bgr.size);
  EXPECT_EQ(bytes[0], 29);
  MaskBgrToYuvBlock8(bgr.planeSet(), out, bgr.size);
  // Byte 8 follows the eight lumas. The chroma of red and white, 85 and 128, averages 106.5, which
  // is cut to 106 here and rounded up to 107 by the YUYV kernel below.
  EXPECT_EQ(bytes[8], 106);
  MaskBgrToYuyv(bgr.planeSet(), out, bgr.size);
  EXPECT_EQ(std::vector(bytes, bytes + 4), (std::vector<u8>{76, 107, 255, 192}));
  MaskYuyvToBgr(out, bgr.planeSet(), bgr.size);
  // Here source and target are the same bytes, and each 2-byte pixel grows to 3. The result must
  // equal the one just written to separate memory.
  MaskYuyvToBgr(out, out, bgr.size);
  EXPECT_TRUE(std::equal(bytes, bytes + 24, bgr.planes[0]));
}

TEST(MaskImage, RepacksWholeBlocksAndRefusesOtherPairs) {
  OwnedMaskImage src;
  EXPECT_EQ(MaskImageCreate(nullptr, MaskFormat{7}, {5, 3}, src), FaceMaskErrFormat);
  ASSERT_EQ(MaskImageCreate(nullptr, kVu420, {5, 3}, src), FaceMaskOk);
  EXPECT_EQ(src.pitches, (std::array{8, 4, 0, 0}));
  std::fill_n(src.planes[0], 24, 9);
  // In this layout V comes before U, so the colour read back below is {9, 0xC0, 0x40}.
  src.planes[1][0] = 0x40;
  src.planes[1][1] = 0xC0;
  const OwnedMaskImage packed(nullptr, kPacked422, src.size);
  ASSERT_EQ(MaskImageConvert(src, packed), FaceMaskOk);
  EXPECT_EQ(colourAt(packed, {1, 1}), (Colour{9, 0xC0, 0x40}));
  // Of 5 by 3 pixels only 4 by 2 form whole chroma blocks. Row 2 and column 4 are not converted
  // and stay 0.
  EXPECT_EQ(colourAt(packed, {0, 2})[0] + colourAt(packed, {4, 0})[0], 0);
  EXPECT_EQ(MaskImageConvert(packed, src), FaceMaskErrFormat);
  EXPECT_EQ(MaskImageConvert(src, OwnedMaskImage(nullptr, kPacked422, {4, 3})),
            FaceMaskErrBadValue);

  const OwnedMaskImage copy(nullptr, kVu420, src.size);
  // Only the luma is replaced; the chroma set above must survive this and the copy.
  EXPECT_EQ(MaskRasterToImage<u8>(test::flatPlane<u8>(src.size, 5).view(), src), FaceMaskOk);
  EXPECT_EQ(MaskImageCopy(src, copy), FaceMaskOk);
  EXPECT_EQ(colourAt(copy, {1, 1}), (Colour{5, 0xC0, 0x40}));
}

// With interleaved 4:2:0 the crop corner (5, 7) moves back to the even (4, 6), so (1, 1) reads
// luma from (5, 7). Planar 4:2:0 keeps luma at the exact corner and reads (6, 8), while its chroma
// still comes from the block holding (5, 7).
TEST(MaskImage, CropsSampleTheirOwnGrids) {
  const struct {
    MaskFormat format;
    float scale;
    Size size;
    Colour atOneOne;
  } cases[] = {
      {kVu420, 1, {10, 8}, {5 + 16 * 7, 5, 7}},     {kUv420, 2.5f, {4, 3}, {7 + 16 * 9, 5, 7}},
      {kPlanar420, 1, {10, 8}, {6 + 16 * 8, 5, 7}}, {kPlanar422, 1, {10, 8}, {6 + 16 * 8, 5, 8}},
      {kPacked422, 2, {5, 4}, {6 + 16 * 9, 7, 9}},  {kBgr, 2, {5, 4}, {6 + 16 * 8, 6, 8}}};
  for (const auto& [format, scale, size, colour] : cases) {
    OwnedMaskImage crop;
    ASSERT_EQ(FaceMaskCropFace(nullptr, drawImage(format, {16, 16}, position), {5, 7, 15, 15},
                               scale, crop),
              FaceMaskOk);
    EXPECT_EQ(crop.size, size);
    EXPECT_EQ(colourAt(crop, {1, 1}), colour) << static_cast<int>(format);
    EXPECT_EQ(MaskImageCropScale(nullptr, crop, {0, 0, 2, 2}, NAN, crop), FaceMaskErrBadValue);
  }
}

TEST(MaskImage, ShrinksAndMarksFaces) {
  for (const MaskFormat format : {kBgr, kPacked422, kUv420, kSemiPlanar422}) {
    const auto src = drawImage(format, {12, 12}, position);
    const OwnedMaskImage dst(nullptr, format, {4, 4});
    EXPECT_EQ(MaskImageResizeNearest(src, dst), FaceMaskOk);
    EXPECT_EQ(colourAt(dst, {1, 2})[0], 3 + 16 * 6);
    EXPECT_EQ(MaskImageDecimateBy(src, dst, {2, 3}), FaceMaskOk);
    // A step of 2 across takes column 1 from source column 2, but packed formats take it from
    // column 3.
    EXPECT_EQ(colourAt(dst, {1, 2})[0], (isPacked(format) ? 3 : 2) + 16 * 6);
  }
  OwnedMaskImage small;
  ASSERT_EQ(MaskImageDecimate(nullptr, drawImage(kBgr, {13, 12}, position), 2, small), FaceMaskOk);
  // The rectangle reaches past the 6 by 6 image, so drawing must clip. Its top edge at row 1 is
  // painted, while row 2 inside keeps the source colour.
  ASSERT_EQ(MaskImageDrawFace(nullptr, small, {.rect = {1, 1, 9, 6}}, 1), FaceMaskOk);
  EXPECT_EQ(colourAt(small, {5, 1}), (Colour{0, 255, 0}));
  EXPECT_EQ(colourAt(small, {5, 2}), position({10, 4}));
}

}  // namespace
}  // namespace lowlux::facemask
