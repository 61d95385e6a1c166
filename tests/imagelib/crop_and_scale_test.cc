/*
 * Checks that an image is cropped to the destination's aspect and resampled plane by plane, for
 * several pixel formats. The rectangle goes in as a wish and comes back as the part really used,
 * so a test needs a fresh one for each call. Luma is compared with the plane resizer run on that
 * returned rectangle, chroma with obviousChroma. Refused calls and failed allocations must leave
 * the destination black.
 */
#include "imagelib/resample/crop_and_scale.h"

#include <gtest/gtest.h>

#include <climits>

#include "support/planes.h"
#include "support/test_memory.h"
#include "threadpool/plane_resize.h"

namespace lowlux::wicken {
namespace {

using test::samePlanes;

// Each plane is a block of its own without padding, so the sanitizer sees any step beyond it.
struct TightImage {
  // The format must be one that layoutOf knows, since its result is dereferenced. A brightest of 0
  // makes the image black. The record only points into planes, which own the samples.
  TightImage(Size size, PixelFormat format, int brightest)
      : record{format, size.width, size.height, {}, {}} {
    const FormatLayout layout = *layoutOf(format);
    for (int i = 0; i < layout.planes; ++i) {
      const Size bytes{int(layout.rowBytes(i, size.width)), layout.rows(i, size.height)};
      planes.push_back(test::randomPlane<u8>(bytes, 0, brightest, i + 1, 0));
      record.ppu8Plane[i] = planes[i].data;
      record.i32Pitch[i] = planes[i].pitch;
    }
  }

  bool isBlack() const {
    return std::ranges::all_of(planes, [](ConstPlane<u8> plane) {
      return bool(samePlanes(plane, test::flatPlane<u8>(plane.size(), 0)));
    });
  }

  ImageRecord record;
  std::vector<OwnedPlane<u8>> planes;
};

OwnedPlane<u8> obviousChroma(ConstPlane<u8> src, PixelFormat format, Size size, const Rect& rect) {
  // Spreads the destination's columns over the rectangle so that first meets first and last meets
  // last: for 80 columns and a rectangle from 2 to 63, column 79 maps to 62. Sizes of 1 would
  // divide by zero.
  const auto mapX = [&](int x) { return rect.left + (rect.width() - 1) * x / (size.width - 1); };
  const auto mapY = [&](int y) { return rect.top + (rect.height() - 1) * y / (size.height - 1); };
  return test::drawPlane<u8>(src.size(), [&](int x, int y) -> int {
    // NV16 has a chroma row for each luma row; the other formats have one for two, and the lower
    // row of the two is mapped.
    const u8* row = src.clampedRow(format == kNv16 ? mapY(y) : mapY(2 * y + 1) / 2);
    if (format == kI420) return row[std::min(mapX(2 * x) / 2, src.width - 1)];
    // The even byte index x & ~1 is also the luma column of its pair. A mapped column 33 gives
    // pair 16 for NV16 but 17 for the other interleaved formats, and x % 2 then picks the byte
    // within the pair.
    const int pair = (mapX(x & ~1) + (format == kNv16 ? 0 : 1)) / 2;
    return row[2 * std::min(pair, src.width / 2 - 1) + x % 2];
  });
}

TEST(CropAndScale, TrimsToTheAspectAndResamplesEveryPlane) {
  const struct {
    Size size;
    Rect given, used;
  } cases[] = {
      {{80, 60}, {2, 3, 63, 58}, {2, 3, 63, 47}},      // too tall: an even height
      {{80, 60}, {-5, 7, 99, 42}, {0, 7, 40, 42}},     // too wide: a multiple of 8
      {{61, 61}, {53, 53, 61, 61}, {53, 53, 61, 61}},  // the last pixels have no chroma
  };
  for (const auto& c : cases) {
    for (const PixelFormat format : {kNv12, kNv21, kNv16, kI420, kGray8}) {
      SCOPED_TRACE(format);
      const TightImage src(c.size, format, 255);
      const TightImage dst(c.size, format, 0);
      Rect rect = c.given;
      ASSERT_EQ(cropAndScale(nullptr, src.record, dst.record, rect), kOk);
      ASSERT_EQ(rect, c.used);

      OwnedPlane<u8> luma(nullptr, c.size);
      ASSERT_EQ(ResizePlaneParallel(nullptr, src.planes[0], luma, rect), kOk);
      EXPECT_TRUE(samePlanes(dst.planes[0], luma));
      for (std::size_t i = 1; i < src.planes.size(); ++i) {
        EXPECT_TRUE(samePlanes(dst.planes[i], obviousChroma(src.planes[i], format, c.size, rect)));
      }
    }
  }
}

TEST(CropAndScale, ARectangleAroundTheImageIsACopy) {
  const TightImage src({21, 15}, kNv21, 255);
  const TightImage dst({21, 15}, kNv21, 0);
  Rect rect{-10, -10, 31, 25};
  ASSERT_EQ(cropAndScale(nullptr, src.record, dst.record, rect), kOk);
  EXPECT_EQ(rect, Rect::of({21, 15}));
  for (const int i : {0, 1}) EXPECT_TRUE(samePlanes(dst.planes[i], src.planes[i]));
}

TEST(CropAndScale, WritesNothingWhenItRefuses) {
  const struct {
    PixelFormat from, to;
    Rect rect;
    Result result;
  } cases[] = {
      {kNv21, kNv21, {0, 0, 7, 30}, kInvalidArgument},  // 7 x 4 once trimmed
      {kNv21, kNv21, {INT_MAX, 0, INT_MIN, 30}, kInvalidArgument},
      {kNv21, kNv12, {0, 0, 20, 20}, kInvalidArgument},
      {kI444, kI444, {0, 0, 20, 20}, kUnsupported},
      {0xE01, 0xE01, {0, 0, 40, 30}, kUnsupported},
  };
  // A copy is taken because the call may change the rectangle, and the table is const.
  for (auto c : cases) {
    const TightImage src({40, 30}, c.from, 255);
    const TightImage dst({40, 30}, c.to, 0);
    EXPECT_EQ(cropAndScale(nullptr, src.record, dst.record, c.rect), c.result);
    EXPECT_TRUE(dst.isBlack());
  }
}

TEST(CropAndScale, WritesNothingWhenMemoryRunsOut) {
  const TightImage src({40, 30}, kNv21, 255);
  const TightImage dst({40, 30}, kNv21, 0);
  // Each round lets one more request succeed until a run needs no refusal. The destination can be
  // shared by the rounds because it has to stay black up to that last one.
  for (int request = 0;; ++request) {
    test::TestMemory memory(request);
    Rect rect{2, 2, 38, 28};
    const Result result =
        reportingOutOfMemory([&] { return cropAndScale(&memory, src.record, dst.record, rect); });
    EXPECT_EQ(result, memory.hasRefused() ? kOutOfMemory : kOk);
    ASSERT_EQ(dst.isBlack(), memory.hasRefused());
    if (!memory.hasRefused()) break;
  }
}

}  // namespace
}  // namespace lowlux::wicken
