/*
 * Checks how images are laid out in memory and how rectangles are copied between them. Tests of
 * copying start from a source without zero bytes and a destination of zeros, so that a zero left
 * in the destination marks a byte nobody wrote. Rectangles are given as left, top, right and
 * bottom, in pixels for the calls and in bytes for the expected planes.
 */
#include "base/image.h"

#include <gmock/gmock.h>

#include <climits>

#include "base/memory/memory_pool.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

// Dereferences the result unchecked, so the format must be one that imageCreate knows.
Image blankImage(Size size, PixelFormat format) {
  Image image = *imageCreate(nullptr, size, format);
  std::ranges::fill(image.pixels, 0);
  return image;
}

// No byte is 0.
Image randomImage(Size size, PixelFormat format) {
  Image image = *imageCreate(nullptr, size, format);
  test::Random random;
  for (u8& byte : image.pixels) byte = static_cast<u8>(random.between(1, 255));
  return image;
}

// The expected width is in bytes and leaves out the pitch of 40: eight pixels of 10 packed bits
// take 10 bytes, of 12 bits 12 bytes.
TEST(PlaneOf, GivesTheBytesThatHoldPixelsInEveryFormat) {
  const struct {
    PixelFormat format;
    int index;
    Size bytes;
  } cases[] = {
      {kR5G6B5, 0, {16, 4}},       {kBgr24, 0, {24, 4}},
      {kRgba32, 0, {32, 4}},       {kI422H, 2, {4, 4}},
      {kNv41, 1, {4, 1}},          {kP010Lsb, 0, {16, 4}},
      {kP010Msb, 1, {16, 2}},      {kGray10, 0, {16, 4}},
      {kGray10Packed, 0, {10, 4}}, {kBayer12Packed + 3, 0, {12, 4}},
  };
  // One byte is enough, as only the sizes of the planes are looked at and no pixel is read.
  u8 pixels[1];
  for (const auto& c : cases) {
    const ImageRecord image{c.format, 8, 4, {pixels, pixels, pixels}, {40, 40, 40}};
    EXPECT_EQ(planeOf(image, c.index).size(), c.bytes) << c.format;
  }
}

// Each pitch is the row's bytes rounded up to a multiple of 4: ten pixels of three bytes make 30,
// so the pitch is 32. Halved heights round down, from 7 rows to 3.
TEST(ImageCreate, PutsThePlanesBackToBackWithPitchesOfFourBytes) {
  const struct {
    std::vector<PixelFormat> formats;
    std::array<int, 4> pitches;
    std::array<int, 4> rows;
  } cases[] = {
      {{0x301, 0x303, 0x401, 0x404}, {32}, {7}},
      {{0x302, 0x304}, {40}, {7}},
      {{0x501, 0x508, 0xD01}, {20}, {7}},
      {{0x601, 0x605}, {12, 8, 8}, {7, 3, 3}},
      {{0x602, 0x606}, {12, 12, 12}, {7, 3, 3}},
      {{0x603, 0x607}, {12, 8, 8}, {7, 7, 7}},
      {{0x604, 0x608}, {12, 12, 12}, {7, 7, 7}},
      {{0x701}, {12}, {7}},
      {{0x801, 0x802}, {12, 12}, {7, 3}},
      {{0x803}, {12, 12}, {7, 7}},
      {{0xE01}, {60}, {7}},
  };
  test::TestMemory memory;
  for (const auto& c : cases) {
    for (const PixelFormat format : c.formats) {
      SCOPED_TRACE(format);
      const Image image = imageCreate(&memory, {10, 7}, format).value();
      EXPECT_THAT(image.record.i32Pitch, testing::ElementsAreArray(c.pitches));
      const u8* next = image.pixels.data();
      // Steps over each plane's rows, so that next is where the following plane must begin. An
      // absent plane has pitch 0, adds nothing and must be null.
      for (int i = 0; i < 4; next += c.rows[i] * c.pitches[i], ++i) {
        EXPECT_EQ(image.record.ppu8Plane[i], c.pitches[i] ? next : nullptr);
      }
      // No bytes may be left over behind the last plane.
      EXPECT_EQ(next, image.pixels.end());
    }
  }
}

// There are two ways to fail: a format or size that describes no image gives an empty result,
// while a lack of memory throws.
TEST(ImageCreate, RefusesUnknownFormatsAndAbsurdSizes) {
  const MemoryPool pool(nullptr, 1 << 20);
  for (const PixelFormat format : {0x101, 0x305, 0x509, 0x609, 0x805, 0xC02, 0xF01}) {
    EXPECT_FALSE(imageCreate(pool.manager(), {8, 8}, format)) << format;
  }
  EXPECT_FALSE(imageCreate(pool.manager(), {-8, 8}, kNv21));
  EXPECT_FALSE(imageCreate(pool.manager(), {INT_MAX, 1}, kGray8));
  // In 32 bits this would be a block of no bytes.
  EXPECT_THROW(imageCreate(pool.manager(), {65536, 65536}, kGray8), std::bad_alloc);
}

// Where two chroma samples share a plane, an odd left edge moves down to the start of its pair: 3
// becomes 2. With separate chroma planes, 3 / 2 gives 1. An odd height loses its last half row, so
// rows 1 to 6 give two chroma rows. An empty rectangle in the far corner is accepted.
TEST(ImageCopyRegion, CopiesTheRectangleOfEveryPlaneAndNothingElse) {
  const struct {
    PixelFormat format;
    Rect rect;
    std::vector<Rect> bytes;  // of each source plane; they land at the top left
  } cases[] = {
      {kNv21, {2, 4, 8, 8}, {{2, 4, 8, 8}, {2, 2, 8, 4}}},
      {kNv21, {3, 1, 8, 6}, {{3, 1, 8, 6}, {2, 0, 8, 2}}},  // pairs stay whole
      {kNv16, {2, 3, 8, 8}, {{2, 3, 8, 8}, {2, 3, 8, 8}}},
      {kI420, {3, 4, 8, 8}, {{3, 4, 8, 8}, {1, 2, 3, 4}, {1, 2, 3, 4}}},
      {0x602, {2, 4, 8, 8}, {{2, 4, 8, 8}, {2, 2, 8, 4}, {2, 2, 8, 4}}},
      {0x301, {2, 4, 8, 8}, {{6, 4, 24, 8}}},
      {0xD01, {2, 4, 8, 8}, {{4, 4, 16, 8}}},
      {kGray8, {10, 8, 10, 8}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.format);
    const Image src = randomImage({10, 8}, c.format);
    // The width differs from the source's, so a copy that used one pitch for both images would
    // fail.
    const Image dst = blankImage({16, 6}, c.format);
    ASSERT_EQ(imageCopyRegion(src.record, c.rect, dst.record, Rect::of(c.rect.size())), kOk);
    i64 copied = 0;
    for (int i = 0; i < std::ssize(c.bytes); ++i) {
      const FormatLayout layout = *imageLayoutOf(c.format);
      EXPECT_TRUE(
          test::samePlanes(bytePlaneOf(dst.record, i, layout).crop(Rect::of(c.bytes[i].size())),
                           bytePlaneOf(src.record, i, layout).crop(c.bytes[i])));
      copied += c.bytes[i].size().area();
    }
    // Counts over the whole buffer, so a stray write into the padding shows as well.
    EXPECT_EQ(std::ranges::count(dst.pixels, 0), std::ssize(dst.pixels) - copied);
  }
}

// Five pixels need three pairs, which is six bytes, so the last byte has index 5. A pitch of 5 has
// no room for it, and it must be left out.
TEST(ImageCopy, TakesTheLastPairOfAnOddWidthAsFarAsBothPitchesHoldIt) {
  const Image src = randomImage({5, 3}, kNv21);
  for (const int pitch : {5, 8}) {
    Image dst = blankImage({5, 3}, kNv21);
    // The buffer was made for a pitch of 8, so reading index 5 below stays inside it.
    dst.record.i32Pitch[1] = pitch;
    ASSERT_EQ(imageCopy(src.record, dst.record), kOk);
    EXPECT_EQ(dst.record.ppu8Plane[1][5], pitch > 5 ? src.record.ppu8Plane[1][5] : 0);
  }
}

// The rectangles fail by differing in size, by leaving the image or by having their right edge
// before their left. Format 0xE01 can be created but not copied.
TEST(ImageCopyRegion, WritesNothingWhenItRefuses) {
  const struct {
    PixelFormat from, to;
    Rect srcRect, dstRect;
    Result result;
  } cases[] = {
      {kNv12, kNv21, {0, 0, 4, 4}, {0, 0, 4, 4}, kInvalidArgument},
      {kNv21, kNv21, {0, 0, 4, 2}, {0, 0, 2, 4}, kInvalidArgument},
      {kNv21, kNv21, {-2, 0, 2, 4}, {0, 0, 4, 4}, kInvalidArgument},
      {kNv21, kNv21, {0, 0, 4, 4}, {0, 6, 4, 10}, kInvalidArgument},
      {kNv21, kNv21, {4, 0, 2, 4}, {4, 0, 2, 4}, kInvalidArgument},
      {0x805, 0x805, {0, 0, 4, 4}, {0, 0, 4, 4}, kUnsupported},
      {0xE01, 0xE01, {0, 0, 1, 1}, {0, 0, 1, 1}, kUnsupported},
  };
  for (const auto& c : cases) {
    Image src = randomImage({8, 8}, kNv21);
    Image dst = blankImage({8, 8}, kNv21);
    // Only the label changes. The memory remains that of an 8 x 8 kNv21 image, whatever format the
    // case claims.
    src.record.u32Format = c.from;
    dst.record.u32Format = c.to;
    EXPECT_EQ(imageCopyRegion(src.record, c.srcRect, dst.record, c.dstRect), c.result);
    EXPECT_EQ(std::ranges::max(dst.pixels), 0);
  }
}

}  // namespace
}  // namespace lowlux::wicken
