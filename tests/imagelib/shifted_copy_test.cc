/*
 * Copies a rectangle between two images of the same format and checks where each byte lands, above
 * all the chroma when the shift is odd. Source bytes are labelled by position and the target
 * starts at zero, so an expected row shows both where a byte came from and what was left alone. A
 * second test feeds in bad arguments and checks that the target's first plane stays zero.
 */
#include "imagelib/resample/shifted_copy.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/planes.h"

namespace lowlux::wicken {
namespace {

// Each plane is a block of memory of its own without padding, holding formula(byte, row).
struct TightImage {
  template <typename Formula>
  TightImage(PixelFormat format, Size size, Formula formula)
      : record{format, size.width, size.height, {}, {}} {
    const FormatLayout layout = imageLayoutOf(format).value();
    for (int i = 0; i < layout.planes; ++i) {
      // Widths here are in bytes, so the formula sees a byte column: pixel 1 of a three-byte
      // format starts at x = 3.
      const Size bytes{static_cast<int>(layout.rowBytes(i, size.width)),
                       layout.rows(i, size.height)};
      planes.push_back(test::drawPlane<u8>(bytes, formula, 0));
      // The record only points into planes, so it is usable no longer than this object lives.
      record.ppu8Plane[i] = planes[i].data;
      record.i32Pitch[i] = planes[i].pitch;
    }
  }

  ImageRecord record;
  std::vector<OwnedPlane<u8>> planes;
};

// 11 in the top left corner; the tens count rows.
int label(int x, int y) { return 11 + 10 * y + x; }
int blank(int, int) { return 0; }

TEST(ImageCopyShifted, MovesTheLastPlaneByTheRuleOfItsFormat) {
  const struct {
    PixelFormat format;
    Size size;
    // Where chroma is halved, the source corner and the extent round down and the target corner
    // rounds up. In kI420, moving {3, 1, 6, 4} to {0, 0, 3, 3} copies a single chroma sample, from
    // (1, 0) to (0, 0); an extent of one row copies no chroma row.
    Rect from, to;
    // Interleaved samples must keep their kind. In kNv12 a shift from column 0 to 1 puts 12 before
    // 11, because byte 1 of the target is the second sample of a pair; a source byte beyond a row
    // of odd width leaves its target alone. In the 0x501 to 0x504 cases luma moves by whole
    // pixels, but chroma only by multiples of four bytes, so an odd shift pairs a luma byte with
    // chroma from another pixel.
    std::vector<std::vector<u8>> expected;
  } cases[] = {
      {kGray8, {3, 2}, {1, 0, 3, 1}, {0, 1, 2, 2}, {{0, 0, 0}, {12, 13, 0}}},
      {kI444, {3, 2}, {1, 0, 3, 1}, {0, 1, 2, 2}, {{0, 0, 0}, {12, 13, 0}}},
      {0x301, {2, 1}, {1, 0, 2, 1}, {0, 0, 1, 1}, {{14, 15, 16, 0, 0, 0}}},
      {0xE01, {1, 2}, {0, 1, 1, 2}, {0, 0, 1, 1}, {{21, 22, 23, 24, 25, 26}, {0, 0, 0, 0, 0, 0}}},
      {kI420, {6, 4}, {0, 0, 5, 3}, {1, 1, 6, 4}, {{0, 0, 0}, {0, 11, 12}}},
      {kI420, {6, 4}, {3, 1, 6, 4}, {0, 0, 3, 3}, {{12, 0, 0}, {0, 0, 0}}},
      {0x602, {2, 4}, {0, 0, 1, 3}, {1, 1, 2, 4}, {{0, 0}, {0, 11}}},
      {0x603, {4, 2}, {0, 0, 3, 1}, {1, 1, 4, 2}, {{0, 0}, {0, 11}}},
      {kNv21, {4, 4}, {2, 0, 4, 3}, {0, 1, 2, 4}, {{0, 0, 0, 0}, {13, 14, 0, 0}}},
      {kNv21, {4, 2}, {0, 0, 4, 1}, {0, 1, 4, 2}, {{0, 0, 0, 0}}},
      {kNv21, {6, 2}, {3, 0, 6, 2}, {0, 0, 3, 2}, {{13, 14, 15, 0, 0, 0}}},
      {kNv21, {6, 2}, {3, 0, 6, 2}, {1, 0, 4, 2}, {{0, 14, 15, 16, 0, 0}}},
      {kNv12, {6, 2}, {0, 0, 5, 2}, {1, 0, 6, 2}, {{0, 12, 11, 14, 13, 16}}},
      {kNv12, {5, 2}, {2, 0, 5, 2}, {1, 0, 4, 2}, {{0, 14, 13, 0, 0}}},
      {kNv16, {4, 2}, {0, 0, 2, 1}, {1, 1, 3, 2}, {{0, 0, 0, 0}, {0, 12, 11, 0}}},
      {0x501, {4, 1}, {2, 0, 4, 1}, {0, 0, 2, 1}, {{15, 16, 17, 18, 0, 0, 0, 0}}},
      {0x501, {4, 1}, {1, 0, 4, 1}, {0, 0, 3, 1}, {{13, 12, 15, 14, 17, 16, 0, 0}}},
      {0x502, {4, 1}, {0, 0, 3, 1}, {1, 0, 4, 1}, {{0, 0, 11, 14, 13, 12, 15, 18}}},
      {0x503, {4, 1}, {1, 0, 4, 1}, {0, 0, 3, 1}, {{11, 14, 13, 16, 15, 18, 0, 0}}},
      {0x504, {4, 1}, {0, 0, 3, 1}, {1, 0, 4, 1}, {{0, 0, 13, 12, 11, 14, 17, 16}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const TightImage src(c.format, c.size, label), dst(c.format, c.size, blank);
    ASSERT_EQ(imageCopyShifted(src.record, c.from, dst.record, c.to), kOk);
    EXPECT_TRUE(test::samePlanes(dst.planes.back(), test::planeFromRows(c.expected)));
    // A lone plane was compared in full above, and its rows may hold several bytes per pixel,
    // which a crop in pixels would misplace.
    if (dst.planes.size() == 1) continue;
    EXPECT_TRUE(test::samePlanes(dst.planes[0].crop(c.to), src.planes[0].crop(c.from)));
  }
}

TEST(ImageCopyShifted, RefusesBeforeItWrites) {
  // The rectangles fail in turn by passing the right edge, by a negative corner, by differing
  // sizes of equal area (2x4 against 4x2) and by a negative width that matches on both sides.
  const struct {
    PixelFormat srcFormat, dstFormat;
    Rect from, to;
    Result result;
  } cases[] = {
      {kNv12, kNv21, {0, 0, 2, 2}, {0, 0, 2, 2}, kInvalidArgument},
      {kNv21, kNv21, {0, 0, 2, 2}, {3, 0, 5, 2}, kInvalidArgument},
      {kNv21, kNv21, {-1, 0, 1, 2}, {0, 0, 2, 2}, kInvalidArgument},
      {kNv21, kNv21, {0, 0, 2, 4}, {0, 0, 4, 2}, kInvalidArgument},
      {kNv21, kNv21, {3, 0, 1, 2}, {2, 0, 0, 2}, kInvalidArgument},
      {0x505, 0x505, {0, 0, 2, 2}, {0, 0, 2, 2}, kUnsupported},
      {0xD09, 0xD09, {0, 0, 2, 2}, {0, 0, 2, 2}, kUnsupported},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const TightImage src(c.srcFormat, {4, 4}, label), dst(c.dstFormat, {4, 4}, blank);
    EXPECT_EQ(imageCopyShifted(src.record, c.from, dst.record, c.to), c.result);
    EXPECT_TRUE(test::samePlanes(dst.planes[0], test::flatPlane<u8>(dst.planes[0].size(), 0)));
  }
}

}  // namespace
}  // namespace lowlux::wicken
