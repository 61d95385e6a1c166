/*
 * Checks how engine images are laid out, refused, copied, split, merged and converted between
 * sample depths, against values worked out by hand. An image pairs a pixel block with a record
 * that holds the format, size, pitches and plane pointers into that block. The copy and conversion
 * calls take records alone, so the images must outlive them. Where no pitch is given, rows are
 * padded to a multiple of four bytes.
 */
#include "gloaming/denoise/engine_image.h"

#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::gloaming {
namespace {

using test::planeFromRows;
using test::samePlanes;

TEST(EngineImage, LaysPlanesOutBackToBack) {
  // Formats whose chroma is halved both ways have both sides rounded down to even numbers. NV12
  // asked for at 17 x 9 becomes 16 x 8 and takes 16 * 8 + 16 * 4 = 192 bytes. Five 10-bit grey
  // samples fill 10 bytes and get a pitch of 12, so three rows take 36.
  const struct {
    PixelFormat format;
    Size asked, size;
    std::array<int, 3> pitches;
    std::size_t bytes;
  } cases[] = {
      {kNv12, {17, 9}, {16, 8}, {16, 16, 0}, 192}, {kGray8, {5, 3}, {5, 3}, {8, 0, 0}, 24},
      {kGray10, {5, 3}, {5, 3}, {12, 0, 0}, 36},   {kI420, {11, 5}, {10, 4}, {12, 8, 8}, 80},
      {kI422H, {11, 3}, {11, 3}, {12, 8, 8}, 84},  {0x804, {5, 3}, {5, 3}, {8, 8, 0}, 48},
      {kP010Lsb, {7, 4}, {6, 4}, {12, 12, 0}, 72}, {kBgr24, {5, 2}, {5, 2}, {16, 0, 0}, 32},
  };
  for (const auto& [format, asked, size, pitches, bytes] : cases) {
    SCOPED_TRACE(format);
    const Image image = makeImage(nullptr, asked, format);
    EXPECT_EQ(sizeOf(image.record), size);
    EXPECT_TRUE(std::equal(pitches.begin(), pitches.end(), image.record.i32Pitch));
    EXPECT_EQ(image.pixels.size(), bytes);
    EXPECT_EQ(image.record.ppu8Plane[1],
              pitches[1] ? image.pixels.data() + pitches[0] * size.height : nullptr);
  }
}

TEST(EngineImage, RefusesWhatItCannotMake) {
  // Only the first request is refused: the valid grey image below runs out of memory, and the I420
  // one after it succeeds. The invalid calls before them must therefore be turned down before they
  // ask for memory.
  test::TestMemory memory(0);
  Image image;
  EXPECT_EQ(GloamingImageAlloc(&memory, {0, 4}, kGray8, image), kInvalidArgument);
  EXPECT_EQ(GloamingImageAlloc(&memory, {1, 4}, kNv21, image), kInvalidArgument);
  // A row of eight one-byte samples does not fit a pitch of 7.
  EXPECT_EQ(GloamingImageAlloc(&memory, {8, 4}, kGray8, image, 7), kInvalidArgument);
  EXPECT_EQ(GloamingImageAlloc(&memory, {8, 4}, kNv41, image), kUnsupported);
  EXPECT_EQ(GloamingImageAlloc(&memory, {8, 4}, kGray8, image), kOutOfMemory);
  EXPECT_EQ(ImageAllocByFormat(&memory, image, {6, 4}, 10, kNv12), kNoSuchLayout);
  EXPECT_EQ(image.record.ppu8Plane[0], nullptr);

  ASSERT_EQ(ImageAllocByFormat(&memory, image, {6, 4}, 10, kI420), kOk);
  // The chroma pitch is half of 10, so the third plane starts after 10 * 4 + 5 * 2 = 50 bytes.
  EXPECT_EQ(image.record.ppu8Plane[2] - image.record.ppu8Plane[0], 50);
  ImageFreeBlock(image);
  EXPECT_EQ(image.record.ppu8Plane[0], nullptr);
}

TEST(EngineImage, CopiesPlanesBetweenPitches) {
  Image src = makeImage(nullptr, {6, 4}, kP010Lsb, 20, 16);
  const Image whole = makeImage(nullptr, {6, 4}, kP010Lsb);
  const Image inParts = makeImage(nullptr, {6, 4}, kP010Lsb);
  // The block has 20 * 4 + 16 * 2 = 112 bytes, so no value repeats and a row taken from the wrong
  // offset shows.
  for (std::size_t i = 0; i < src.pixels.size(); ++i) src.pixels[i] = static_cast<u8>(i);
  EXPECT_EQ(GloamingImageCopy(src.record, whole.record), kOk);
  EXPECT_EQ(GloamingImageCopyPlane0(src.record, inParts.record), kOk);
  EXPECT_EQ(GloamingImageCopyNV(src.record, inParts.record), kOk);
  for (const int i : {0, 1}) {
    EXPECT_TRUE(samePlanes(planeOf(whole.record, i), planeOf(src.record, i)));
    EXPECT_TRUE(samePlanes(planeOf(inParts.record, i), planeOf(src.record, i)));
  }

  const Image grey = makeImage(nullptr, {6, 4}, kGray10);
  EXPECT_EQ(GloamingImageCopy(grey.record, grey.record), kUnsupported);
  EXPECT_EQ(GloamingImageCopy(withSize(src.record, {6, 2}), whole.record), kInvalidArgument);
  EXPECT_EQ(GloamingImageCopyPlane0(withSize(src.record, {6, 3}), whole.record), kInvalidArgument);
}

TEST(EngineImage, ACopyBetweenViewsLeavesTheirSurroundingsAlone) {
  auto plane = planeFromRows<u8>({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}});
  // Rectangles are left, top, right, bottom with the last two exclusive. Both views are one sample
  // wide and two high, so 1 and 5 land on 7 and 11.
  ImageCopyPlane(ImageSubView(grayImageOf(plane), {0, 0, 1, 2}),
                 ImageSubView(grayImageOf(plane), {2, 1, 3, 3}));
  EXPECT_TRUE(samePlanes(plane, planeFromRows<u8>({{1, 2, 3, 4}, {5, 6, 1, 8}, {9, 10, 5, 12}})));
}

TEST(EngineImage, SplitsAndMergesPairs) {
  const Image image = makeImage(nullptr, {4, 2}, kNv21);
  auto first = planeFromRows<u8>({{1, 3}});
  auto second = planeFromRows<u8>({{2, 4}});
  GloamingImageMergeUV(first, second, image.record, 1);
  EXPECT_TRUE(samePlanes(chromaOf(image.record), planeFromRows<u8>({{1, 2, 3, 4}})));
  // The destinations are swapped against the merge, so both planes must change to pass.
  GloamingImageSplitUV(image.record, second, first, 1);
  EXPECT_TRUE(samePlanes(first, planeFromRows<u8>({{2, 4}})));
  EXPECT_TRUE(samePlanes(second, planeFromRows<u8>({{1, 3}})));
}

TEST(EngineImage, ConvertsBetweenDepths) {
  // Going down drops the low bits and saturates: 7 gives 1, and 1024 gives 255 instead of wrapping
  // to 0. Coming back only shifts, so 255 becomes 1020.
  const struct {
    PixelFormat format;
    u16 word;
    u8 byte;
    u16 back;
  } cases[] = {{kP010Lsb, 1023, 255, 1020},
               {kP010Lsb, 1024, 255, 1020},
               {kP010Lsb, 7, 1, 4},
               {kP010Msb, 0xFFC0, 255, 0xFF00}};
  for (const auto& [format, word, byte, back] : cases) {
    Image deep = makeImage(nullptr, {2, 2}, format);
    const Image bytes = makeImage(nullptr, {2, 2}, kNv12);
    for (const int i : {0, 1}) fillPlane(planeOf<u16>(deep.record, i), word);
    EXPECT_EQ(ImageTo8Bit(deep.record, bytes.record, true, true), kOk);
    EXPECT_EQ(chromaOf(bytes.record).at(1, 0), byte);
    EXPECT_EQ(ImageFrom8Bit(bytes.record, deep.record, true, false), kOk);
    EXPECT_EQ(planeOf<u16>(deep.record, 0).at(1, 1), back);
    // The last flag was false, so the chroma still holds the word it was filled with.
    EXPECT_EQ(planeOf<u16>(deep.record, 1).at(1, 0), word);
    EXPECT_EQ(ImageTo8Bit(bytes.record, bytes.record, true, true), kUnsupported);
  }
}

TEST(MaskScaleByFactor, RoundsAndSaturates) {
  auto mask = planeFromRows<u8>({{4, 5, 255}});
  // The products are 0.4, 0.5 and 25.5, so halves round up. Scaling that result by 10 makes 260 of
  // the 26, which is held at 255.
  MaskScaleByFactor(mask, mask, 0.1f);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{0, 1, 26}})));
  MaskScaleByFactor(mask, mask, 10);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{0, 10, 255}})));
}

}  // namespace
}  // namespace lowlux::gloaming
