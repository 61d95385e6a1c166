/*
 * Tests the resizers of single planes, of YUV pictures and of the engine that spreads the work
 * over a thread pool. Sources are chosen so that each expected byte can be traced to a few source
 * pixels, often by halving the size exactly. OddScratch hands out working memory of an exact
 * length at an odd address, which fixes both how much a resizer may ask for and that it cannot
 * rely on alignment. The bicubic and engine tests have no hand-made values; they compare with
 * another resizer that must give the same bytes.
 */
#include "threadpool/plane_resize.h"
#include "toolkit/resize/bicubic.h"
#include "toolkit/resize/fixed_step.h"
#include "toolkit/resize/half_pixel.h"
#include "toolkit/resize/resize_engine.h"
#include "toolkit/resize/row_kernels.h"
#include "toolkit/test_image.h"

namespace lowlux::toolkit {
namespace {

using namespace test;
using Rows = std::vector<std::vector<u8>>;

// Exactly that many bytes, from an odd address.
struct OddScratch : std::vector<u8> {
  // The extra byte is the one that all() skips to reach the odd address. The spans point into this
  // vector, so the object must outlive the call that uses them.
  explicit OddScratch(int bytes) : std::vector<u8>(bytes + 1) {}
  Scratch all() { return Scratch(*this).subspan(1); }
  Scratch tooShort() { return all().subspan(1); }
};

// ImgResizePlane aligns pixel centres: from 10 and 111 to four columns the positions are -0.25,
// 0.25, 0.75 and 1.25, giving 10, 35, 85 and 111 after truncation. The other two align the first
// pixels: three RGB pixels to two puts the second at 1.5, so red is (90 + 180) / 2 = 135.
TEST(PlaneResizers, GiveTheirExactValuesInExactlyTheirScratch) {
  const struct {
    ImgStatus (*resize)(Scratch, ConstPlane<u8>, Plane<u8>);
    // Proportional to the destination width: 10 bytes a column for ImgResizePlane, 16 for
    // ImgResizeRgb24 and 12 for ImgResizeYuyvToGrey.
    int scratch;
    Rows src, expected;
  } cases[] = {
      {ImgResizePlane, 10, {{1, 2}, {3, 4}}, {{2}}},
      {ImgResizePlane, 40, {{10, 111}}, {{10, 35, 85, 111}, {10, 35, 85, 111}}},
      {ImgResizePlane, 10, {{0}, {200}}, {{0}, {50}, {150}, {200}}},
      {ImgResizeRgb24,
       32,
       {{0, 1, 2, 90, 3, 4, 180, 5, 6}, {9, 9, 9, 9, 9, 9, 9, 9, 9}},
       {{0, 1, 2, 135, 4, 5}}},
      {ImgResizeRgb24,
       16,
       {{0, 0, 0}, {100, 0, 0}},
       {{0, 0, 0}, {50, 0, 0}, {100, 0, 0}, {100, 0, 0}}},
      {ImgResizeYuyvToGrey, 36, {{0, 7, 90, 7, 180, 7}}, {{0, 90, 180}}},
      {ImgResizeYuyvToGrey, 24, {{0, 7, 10, 7, 20, 7, 30, 7}}, {{0, 20}}},
  };
  for (const auto& c : cases) {
    const auto src = planeFromRows(c.src), expected = planeFromRows(c.expected);
    auto dst = flatPlane<u8>(expected.size(), 0);
    OddScratch scratch(c.scratch);
    EXPECT_EQ(c.resize({}, src, dst), ImgErrNull);
    EXPECT_EQ(c.resize(scratch.tooShort(), src, dst), ImgErrUnsupported);
    // An empty destination is a success with nothing to do, whereas the next test shows that an
    // empty source is refused.
    EXPECT_EQ(c.resize(scratch.all(), src, dst.rows({0, 0})), ImgOk);
    EXPECT_EQ(c.resize(scratch.all(), src, dst), ImgOk);
    EXPECT_TRUE(samePlanes(dst, expected));
  }
}

TEST(ImgResizePlane, BlendsOnlyNeighboursAndRefusesAnEmptySource) {
  const auto src = drawPlane<u8>({33, 1}, [](int x, int) { return x == 16 ? 200 : 0; });
  auto dst = flatPlane<u8>({13, 1}, 0);
  OddScratch scratch(130);
  ASSERT_EQ(ImgResizePlane(scratch.all(), src, dst), ImgOk);
  // The centre of column 6 falls on 6.5 * 33 / 13 - 0.5 = 16, the bright pixel. Averaging over the
  // 2.5 columns that it covers would give far less; the 199 leaves room for rounding.
  EXPECT_GE(dst.at(6, 0), 199);
  EXPECT_EQ(ImgResizePlane(scratch.all(), src.rows({0, 0}), dst), ImgErrUnsupported);
}

TEST(ImgResizeRgba32, CropsAndNeedsThreePixels) {
  auto src = randomPlane<u8>({4 * 7, 8}, 0, 255), dst = flatPlane<u8>({4 * 3, 3}, 0);
  OddScratch scratch(60);
  ASSERT_EQ(ImgResizeRgba32Crop(scratch.all(), src, dst, {1, 2, 7, 8}), ImgOk);
  // The crop is 6 by 6 and halves exactly, so each result is one source pixel: byte 4 skips the
  // column left of the crop, and x / 4 * 8 steps over two pixels of four bytes.
  EXPECT_TRUE(samePlanes(dst, drawPlane<u8>(dst.size(), [&](int x, int y) {
                           return src.at(4 + x / 4 * 8 + x % 4, 2 + 2 * y);
                         })));
  // A crop that ends at 8 in a picture of 7 columns is refused, not clipped.
  EXPECT_EQ(ImgResizeRgba32Crop(scratch.all(), src, dst, {1, 2, 8, 8}), ImgErrUnsupported);
  EXPECT_EQ(ImgResizeRgba32(scratch.all(), src, dst.rows({0, 2})), ImgErrUnsupported);
  EXPECT_EQ(ImgResizeRgba32(scratch.all(), src, dst), ImgOk);
}

// The U (channel 0) or V (1) that a pixel has.
u8 chromaAt(const TestImage& image, int channel, int x, int y) {
  const PixelFormat format = image.record.u32Format;
  const FormatLayout layout = *layoutOf(format);
  if (layout.planes == 1) return image.planes[0].at(x / 2 * 4 + 1 + 2 * channel, y);
  if (layout.planes == 3) return image.planes[1 + channel].at(x / 2, y / layout.chromaStepY);
  // uOffset gives the place of U in the pair, and the exclusive or with the channel turns it into
  // the place of V.
  return image.planes[1].at((x & ~1) + (channel ^ uOffset(format)), y / layout.chromaStepY);
}

TEST(YuvResizers, HalvingPicksTheChromaOfEveryOtherPixel) {
  using In = const TestImage&;
  using Out = TestImage&;
  // The luma expected from a 2 by 2 block: its mean, its top left or its bottom right pixel. The
  // order must match the array that c.luma indexes below.
  enum Luma { kMean, kFirst, kLast };
  // This adapter and the next two bring the different parameter lists of the resizers into one
  // signature, so that a single loop can drive them all.
  const auto records = [](auto resize) {
    return [resize](Scratch s, In a, Out b) { return resize(s, &a.record, &b.record); };
  };
  const auto fromPairs = [](auto resize) {
    return [resize](Scratch s, In a, Out b) {
      return resize(s, a.planes[0], a.planes[1], b.planes[0], b.planes[1], b.planes[2]);
    };
  };
  const auto fromYuyv = [](auto resize) {
    return [resize](Scratch s, In a, Out b) {
      return resize(s, a.planes[0], b.planes[0], b.planes[1], b.planes[2]);
    };
  };
  const struct {
    PixelFormat from, to;
    int scratchPerColumn;
    Luma luma;
    std::function<ImgStatus(Scratch, In, Out)> resize;
  } cases[] = {
      {kNv21, kNv21, 12, kMean, records(ImgResizeNv21)},
      {kNv21, kNv21, 12, kLast, records(ImgResizeNv21Nearest)},
      {kI420, kI420, 12, kMean, records(ImgResizeI420)},
      {kNv21, kI420, 11, kMean, fromPairs(ImgResizeNv21ToI420)},
      {kNv16, kI420, 10, kMean, fromPairs(ImgResizeSp422ToI420)},
      {kYuyv, kNv16, 10, kFirst, records(ImgResizeYuyvToSp422)},
      {kYuyv, kI422H, 9, kFirst, fromYuyv(ImgResizeYuyvToI422)},
      {kYuyv, kI420, 9, kFirst, fromYuyv(ImgResizeYuyvToI420)},
      {kNv21, kYuyv, 9, kFirst,
       [](Scratch s, In a, Out b) { return ImgResizeNv21ToYuyv(&a.record, &b.record, s); }},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    // The destination has exactly half the columns and rows, so pixel (x, y) covers the source
    // block at (2x, 2y).
    TestImage src(c.from, {12, 8}), dst(c.to, {6, 4}, 7);
    OddScratch scratch(6 * c.scratchPerColumn);
    EXPECT_EQ(c.resize(scratch.tooShort(), src, dst), ImgErrUnsupported);
    ASSERT_EQ(c.resize(scratch.all(), src, dst), ImgOk);
    const auto luma = [](In image, int x, int y) {
      return image.planes[0].at(image.record.u32Format == kYuyv ? 2 * x : x, y);
    };
    for (int y = 0; y < 4; ++y) {
      for (int x = 0; x < 6; ++x) {
        const int first = luma(src, 2 * x, 2 * y), last = luma(src, 2 * x + 1, 2 * y + 1);
        const int mean =
            (first + last + luma(src, 2 * x + 1, 2 * y) + luma(src, 2 * x, 2 * y + 1)) / 4;
        ASSERT_EQ(luma(dst, x, y), (std::array{mean, first, last}[c.luma]));
        // Rows that share chroma in the destination must show that of the first of them. For
        // 4:2:0, row 3 goes back to row 2, which corresponds to source row 4.
        const int row = roundDown(y, layoutOf(c.to)->chromaStepY);
        for (const int channel : {0, 1}) {
          // Destination pair k takes source pair 2k without blending: x = 3 belongs to pair 1 and
          // reads column 4, which is in pair 2.
          ASSERT_EQ(chromaAt(dst, channel, x, y), chromaAt(src, channel, 2 * (x & ~1), 2 * row));
        }
      }
    }
    // Twelve is the largest scratch per column in the table and 13 the new width. Where both
    // formats agree the small dst becomes the source, so the picture is enlarged to more than
    // double.
    OddScratch larger(12 * 13);  // odd sizes stay inside their planes
    TestImage odd(c.to, {13, 9});
    EXPECT_EQ(c.resize(larger.all(), dst.record.u32Format == c.from ? dst : src, odd), ImgOk);
  }
}

// With a single row or column there is no complete chroma sample to read, so 128 has to be written
// in place of the 7 from construction. Luma still reaches the last source pixel.
TEST(YuvResizers, ASourceTooThinForChromaIsGrey) {
  const struct {
    PixelFormat from, to;
    Size size;
    decltype(&ImgResizeNv21) resize;
  } cases[] = {{kNv21, kNv21, {4, 1}, ImgResizeNv21},
               {kNv21, kNv21, {1, 4}, ImgResizeNv21Nearest},
               {kI420, kI420, {1, 1}, ImgResizeI420},
               {kYuyv, kNv16, {1, 4}, ImgResizeYuyvToSp422}};
  for (const auto& [from, to, size, resize] : cases) {
    const TestImage src(from, size);
    TestImage dst(to, {4, 4}, 7);
    ASSERT_EQ(resize(OddScratch(48).all(), &src.record, &dst.record), ImgOk);
    EXPECT_EQ(dst.planes[0].at(3, 3), src.planes[0].at(size.width - 1, size.height - 1));
    for (const int channel : {0, 1}) EXPECT_EQ(chromaAt(dst, channel, 3, 3), 128);
  }
}

TEST(ImgResizePlaneQ16, FindsTheChromaBelowTheLumaIfThereIsAny) {
  const auto src = drawPlane<u8>({8, 9}, [](int x, int y) { return 10 * y + x; });
  const struct {
    const char* name;
    Size from, to;
    // The source holds 10 * y + x, so a value names its origin. For 8 by 6 the chroma starts at
    // row 6, and halving keeps pairs 0 and 2: 60, 61, 64 and 65. An odd height of 3 gets one
    // chroma row.
    Rows expected;  // the luma, then the chroma
  } cases[] = {
      {"to an odd height",
       {8, 6},
       {4, 3},
       {{0, 2, 4, 6}, {20, 22, 24, 26}, {40, 42, 44, 46}, {60, 61, 64, 65}}},
      {"from one row", {8, 1}, {4, 2}, {{0, 2, 4, 6}, {0, 2, 4, 6}, {128, 128, 128, 128}}},
      {"from one column", {1, 6}, {4, 2}, {{0, 0, 0, 0}, {30, 30, 30, 30}, {128, 128, 128, 128}}},
  };
  for (const auto& [name, from, to, rows] : cases) {
    SCOPED_TRACE(name);
    const auto expected = planeFromRows(rows);
    for (const auto resize : {ImgResizePlaneQ16, ImgResizePlaneQ8}) {
      auto dst = flatPlane<u8>(expected.size(), 7);
      OddScratch scratch(36);
      // The planes passed in describe the luma alone, yet the chroma is read and written directly
      // below them. The memory behind both crops must therefore reach further than their heights
      // say.
      ASSERT_EQ(resize(scratch.all(), src.crop(Rect::of(from)), dst.crop(Rect::of(to))), ImgOk);
      EXPECT_TRUE(samePlanes(dst, expected));
    }
  }
}

TEST(ImgResizeYuyvRowBlend, WeighsTheFirstRowAndPicksChroma) {
  const u8 src[] = {0, 1, 2, 3, 4, 5, 6, 7};
  const u16 offsets[] = {5}, a[] = {25600, 0, 256}, b[] = {0, 25600, 256};
  std::array<u8, 5> out{};
  // The weight 192 of 256 belongs to the first row: 25600 * 192 >> 16 = 75, and the second row
  // gets 25600 * 64 >> 16 = 25. In the third column the parts are 0.75 and 0.25; each is cut to 0
  // before the addition, so the result is 0, not 1. U and V are the bytes at the offset and two
  // further on.
  ImgResizeYuyvRowBlend(src, offsets, a, b, &out[0], &out[3], &out[4], 3, 192);
  EXPECT_EQ(out, (std::array<u8, 5>{75, 25, 0, 5, 7}));
}

TEST(ImgYuyvDecimate, EndsOnAnEvenColumnInsideThePicture) {
  const auto src = drawPlane<u8>({32, 4}, [](int x, int y) { return 50 * y + x; });
  auto y = flatPlane<u8>({4, 2}, 0), u = flatPlane<u8>({4, 2}, 0), v = flatPlane<u8>({4, 2}, 0);
  ASSERT_EQ(ImgYuyvDecimate(src, y, u, v, Rect{1, 1, 99, 99}), ImgOk);
  // Columns are four pixels apart and rows two: 108 is 50 * 2 + 8. The first row and the last
  // column keep their fill of 0, although the rectangle reaches far beyond the picture.
  EXPECT_TRUE(samePlanes(y, planeFromRows<u8>({{0, 0, 0, 0}, {100, 108, 116, 0}})));
  EXPECT_EQ(u.at(1, 1), 109);
  EXPECT_EQ(v.at(1, 1), 111);
}

TEST(ImgResizePlaneBicubic, GivesTheBytesOfThePoolsBicubic) {
  const auto src = randomPlane<u8>({23, 17}, 0, 255);
  // One size that shrinks, one that stays and one that enlarges.
  for (const Size size : {Size{5, 5}, {23, 17}, {50, 41}}) {
    auto dst = flatPlane<u8>(size, 0), expected = flatPlane<u8>(size, 0);
    ASSERT_EQ(ResizePlaneNoCrop(nullptr, src, expected), kOk);
    OddScratch scratch(32 * size.width);
    // An equal size must work without scratch; the others get 32 bytes for each destination
    // column.
    ASSERT_EQ(ImgResizePlaneBicubic(size == src.size() ? Scratch{} : scratch.all(), src, dst),
              ImgOk);
    EXPECT_TRUE(samePlanes(dst, expected));
    EXPECT_EQ(ImgResizePlaneBicubic(scratch.all(), src, dst.rows({0, 4})), ImgErrUnsupported);
  }
  EXPECT_EQ(ImgResizePlaneBicubic({}, {}, {}), ImgErrNull);
}

TEST(ImgResizeEngine, GivesTheBytesOfOneBandAndReportsWhatItCannotResize) {
  const OwnedThreadPool lent = ThreadPool_Create(3);
  // The engine must give the same bytes with a pool lent to it and with none. The pool is declared
  // outside the loop, so it outlives the engine that borrows it.
  for (ThreadPool* pool : {lent.get(), static_cast<ThreadPool*>(nullptr)}) {
    auto engine = ImgResizeCreate(pool);
    for (const PixelFormat format : {kGray8, kNv21, kI420}) {
      for (const int mode : {0, kResizeNearest}) {
        const TestImage src(format, {31, 20});
        TestImage dst(format, {18, 37}), expected(format, {18, 37});
        const ImgStatus status = format == kI420 ? ImgErrUnsupported : ImgOk;
        // The whole height as one band serves as the reference for the engine. For kI420 both
        // calls fail, and the comparison then shows that neither wrote a byte.
        EXPECT_EQ(ImgResizeBand({}, &src.record, &expected.record, mode, {0, 37}), status);
        EXPECT_EQ(ImgResizeProcess(engine.get(), &src.record, &dst.record, mode), status);
        EXPECT_EQ(dst.bytes(), expected.bytes());
        // The destination has 37 rows, so a band that ends at 38 is refused rather than cut short.
        EXPECT_EQ(ImgResizeBand({}, &src.record, &dst.record, mode, {0, 38}), ImgErrUnsupported);
      }
    }
    EXPECT_EQ(ImgResizeDestroy(std::move(engine)), ImgOk);
  }
}

}  // namespace
}  // namespace lowlux::toolkit
