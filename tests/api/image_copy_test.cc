/*
 * Checks copies between camera image records by counting the bytes that arrive and by looking at
 * the record's pitches afterwards. The destination record is both input and output: the copy may
 * put the source's pitches into it, so later reads must go by the record and not by the pitches
 * the image was made with.
 */
#include "api/image_copy.h"

#include <gmock/gmock.h>

#include "api/formats.h"
#include "exports/camera.h"

namespace lowlux::test {
namespace {

using testing::ElementsAre;

// 2 x 5 pixels with pitches 8, 4 and 6, in planes with room to spare.
struct AnyImage {
  explicit AnyImage(u8 fill) { planes.fill(std::vector<u8>(64, fill)); }

  ImageRecord record(PixelFormat format) {
    return {format, 2, 5, {planes[0].data(), planes[1].data(), planes[2].data()}, {8, 4, 6}};
  }

  std::array<std::vector<u8>, 3> planes;
};

// The size counts whole pitches, the copy only pixels. Format 0x802 takes 8 * 5 + 4 * 2 = 48
// bytes, of which 2 * 5 and 2 * 2 are copied. A size of 0 goes with kUnsupported, even for 0xD01,
// which has an index.
TEST(ImageCopy, CopiesEachLayoutsRowsWithoutTheirPadding) {
  const struct {
    PixelFormat format;
    FormatIndex index;
    i64 size;
    std::array<int, 3> copied;
  } kCases[] = {
      {0x802, 1, 48, {10, 4}},    {0xF02, 152, 48, {20, 8}},  {0x605, 4, 60, {10, 2, 2}},
      {0x602, 7, 60, {10, 6, 6}}, {0x603, 6, 90, {10, 5, 5}}, {0x305, 148, 40, {40}},
      {0xD09, 144, 40, {20}},     {0xD01, 136, 0, {}},        {0x803, 0, 0, {}},
  };
  for (const auto& [format, index, size, copied] : kCases) {
    SCOPED_TRACE(format);
    // The source is all ones and the destination all zeros, so the ones found later are the bytes
    // copied.
    AnyImage src(1), dst(0);
    ImageRecord record = dst.record(format);
    EXPECT_EQ(PixelFormatToIndex(format), index);
    EXPECT_EQ(GetImageDataSize(record), size);
    EXPECT_EQ(CopyImageByFormat(src.record(format), record), size > 0 ? kOk : kUnsupported);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(std::ranges::count(dst.planes[i], 1), copied[i]);
  }
}

TEST(ImageCopy, ARoomierDestinationTakesTheSourcesPitches) {
  CameraImage src = Burst({0}, {8, 4, 2, 0}).frames[0];
  CameraImage dst({8, 4, 4, 4});
  ImageRecord record = dst.record();
  EXPECT_EQ(CopyImageByFormat(src.record(), record), kOk);
  EXPECT_THAT(record.i32Pitch, ElementsAre(10, 8, 0, 0));
  // Row 3 now starts at 3 * 10, no longer at 3 * 12.
  EXPECT_EQ(record.ppu8Plane[0][3 * 10 + 7], src.row(0, 3)[7]);
}

TEST(ImageCopy, RefusesADestinationWhosePitchDescribesNoImage) {
  CameraImage src = Burst({0}, {8, 4}).frames[0];
  CameraImage dst({8, 4});
  // Rows hold 8 bytes, so 7 is one too few.
  for (const int pitch : {-8, 7, kLargestPitch + 1}) {
    ImageRecord record = dst.record();
    record.i32Pitch[1] = pitch;
    EXPECT_EQ(CopyImageByFormat(src.record(), record), kInvalidArgument) << pitch;
    EXPECT_TRUE(dst.untouched());
  }
}

// The second plane's pitch is 17 in the source but 8 here. Taking over the source's pitches would
// run past the plane, so not even the roomier first pitch changes.
TEST(ImageCopy, ATighterDestinationKeepsItsPitchesAndItsBounds) {
  CameraImage src = Burst({0}, {8, 4, 0, 9}).frames[0];
  CameraImage dst({8, 4, 4, 0});
  ImageRecord record = dst.record();
  EXPECT_EQ(CopyImageByFormat(src.record(), record), kOk);
  EXPECT_EQ(record, dst.record());
  EXPECT_EQ(dst.samples(), src.samples());
  EXPECT_TRUE(dst.guardsIntact());
}

}  // namespace
}  // namespace lowlux::test
