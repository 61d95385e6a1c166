/*
 * Compares a table of image converters with a slow per-pixel model, and the convert engine with
 * the converters. byteOf hides the memory layout of a format, so convertPlainly can read three
 * channels, pass them through plainRgb or plainYuv and write them back without knowing either
 * layout. The string keys of the table matter as much as its pointers, because the model picks its
 * arithmetic by name. Bytes must match exactly, so the model also copies rounding and the change
 * from block to tail arithmetic. Further tests take up refusals, packed buffers and the Nv41
 * conversions.
 */
#include <map>
#include <set>
#include <string>

#include "toolkit/convert/convert_engine.h"
#include "toolkit/convert/converters.h"
#include "toolkit/convert/nv41.h"
#include "toolkit/test_image.h"

namespace lowlux::toolkit {
namespace {

using test::TestImage;
using Pixel = std::array<int, 3>;

// The name becomes both the key and, behind Img, the object whose address is stored. Renaming a
// converter therefore also changes the key that plainRgb, plainYuv, convertPlainly and
// kRefuseOddHeights compare with.
#define ROW(name) std::pair<std::string, const Converter*>(#name, &Img##name)
const std::map<std::string, const Converter*> kConverters = {
    ROW(Nv12ToRgb24),   ROW(Nv21ToRgb24),   ROW(Nv21ToRgb24RgbOrder), ROW(I420ToBgr24),
    ROW(I420ToRgb24),   ROW(Yv12ToBgr24),   ROW(Yv12ToRgb24),         ROW(YuyvToBgr24),
    ROW(YuyvToRgb24),   ROW(Nv21ToBgra32),  ROW(Nv21ToRgba32),        ROW(Nv12ToBgra32),
    ROW(Nv12ToRgba32),  ROW(I420ToBgra32),  ROW(I420ToRgba32),        ROW(Nv16ToBgra32),
    ROW(Nv16ToRgba32),  ROW(YuyvToRgba32),  ROW(Bgr24ToNv12),         ROW(Rgb24ToNv12),
    ROW(Bgra32ToNv12),  ROW(Rgba32ToNv12),  ROW(Bgr24ToNv21),         ROW(Rgb24ToNv21),
    ROW(Bgra32ToNv21),  ROW(Rgba32ToNv21),  ROW(Bgr24ToI420),         ROW(Rgb24ToI420),
    ROW(Bgra32ToI420),  ROW(Rgba32ToI420),  ROW(Rgba32ToYuyv),        ROW(Bgr24ToYuyv),
    ROW(Rgb24ToYuyv),   ROW(Bgr24ToYvyu),   ROW(Rgb24ToYvyu),         ROW(Bgr24ToUyvy),
    ROW(Rgb24ToUyvy),   ROW(Bgr24ToVyuy),   ROW(Rgb24ToVyuy),         ROW(Bgr24ToI422h),
    ROW(Rgb24ToI422h),  ROW(Rgb24ToYv24),   ROW(Bgra32ToNv16),        ROW(Rgba32ToNv16),
    ROW(Nv21ToI420),    ROW(Nv12ToI420),    ROW(I420ToNv21),          ROW(I420ToYuyv),
    ROW(Nv12ToYuyv),    ROW(Nv21ToYuyv),    ROW(YuyvToNv12),          ROW(Yuv24ToNv21),
    ROW(Nv21ToYuv24),   ROW(I422hToI420),   ROW(I422hToNv21),         ROW(I422hToNv12),
    ROW(I422hToYuyv),   ROW(I422hToNv16),   ROW(I422vToI420),         ROW(I422vToNv21),
    ROW(I422vToNv12),   ROW(I422vToYuyv),   ROW(I422vToNv16),         ROW(I444ToI420),
    ROW(I444ToNv21),    ROW(I444ToNv12),    ROW(I444ToYuyv),          ROW(I444ToNv16),
    ROW(Bgr24ToB5g6r5), ROW(Rgb24ToB5g6r5), ROW(Bgr24ToR5g6b5),       ROW(Rgb24ToR5g6b5),
    ROW(Bgr24ToArgb32), ROW(Rgb24ToArgb32), ROW(Rgba32ToBgr24),       ROW(YuyvToI420),
    ROW(SwapRb24)};

// Without a chroma row for an odd last row of 4:2:0.
const std::set<std::string> kRefuseOddHeights = {"Nv12ToYuyv",  "Nv21ToYuyv",  "YuyvToNv12",
                                                 "Yuv24ToNv21", "Nv21ToYuv24", "YuyvToI420",
                                                 "I422hToI420", "I422hToNv21", "I422hToNv12"};

// The byte of R, G, B or Y, U, V of a pixel; null where a packed row of odd width lacks it.
auto* byteOf(auto& image, int channel, int x, int y) {
  // The position of a digit is the byte offset of that channel, with 3 for alpha. In "1020" U is
  // at offset 0, Y at 1 and V at 2; the second 0 is the luma of the odd pixel. The two 16-bit RGB
  // formats have no entry, so at() would throw for them.
  static const std::map<PixelFormat, std::string> kOrders = {
      {kBgr24, "210"}, {kRgb24, "012"}, {kBgra32, "2103"}, {kRgba32, "0123"}, {kArgb32, "3012"},
      {kYuv24, "012"}, {kYuyv, "0102"}, {kYvyu, "0201"},   {kUyvy, "1020"},   {kVyuy, "2010"}};
  const PixelFormat format = image.record.u32Format;
  const FormatLayout layout = *layoutOf(format);
  if (layout.planes == 1) {
    const int offset = static_cast<int>(kOrders.at(format).find('0' + channel));
    // In a two-byte format luma steps per pixel but chroma per pair, so chroma counts from the
    // even pixel. For kYuyv, V of x = 3 lies at 2 * 2 + 3 = 7. In the last column of an odd width
    // that sum can pass the end of the row, hence the null.
    const int start = layout.bytesPerPixel() == 2 && channel > 0 ? x & ~1 : x;
    const int byte = start * layout.bytesPerPixel() + offset;
    return byte < image.planes[0].width ? &image.planes[0].at(byte, y) : nullptr;
  }
  if (channel == 0) return &image.planes[0].at(x, y);
  // These three formats store V ahead of U, so 1 and 2 change places.
  const int index = (format == kNv21 || format == kYv12 || format == kYv24) ? 3 - channel : channel;
  // The pair starts at the even byte, and index 1 or 2 adds 0 or 1. With kNv21, V of x = 5 has
  // index 1 and so byte 4.
  if (layout.planes == 2) return &image.planes[1].at((x & ~1) + index - 1, y / layout.chromaStepY);
  return &image.planes[index].at(x / layout.chromaStepX, y / layout.chromaStepY);
}

// Rests on the order of the enumerators: the RGB formats must stay in front of kYuv24.
bool isRgb(PixelFormat format) { return format < kYuv24; }

// Gives R, G, B from Y, U, V without clamping; convertPlainly clamps on writing. inBlock matters
// to the float variant alone.
Pixel plainRgb(const std::string& name, Pixel p, bool inBlock) {
  const int y = p[0], u = p[1] - 128, v = p[2] - 128;
  if (name == "Nv21ToBgra32") {
    // The tail fuses each product with the sum and adds V before U, while the block rounds both
    // products first. The results may differ in the last bit, which truncation by int() can turn
    // into a whole step of green.
    const float green =
        inBlock ? y + (-0.714f * v + -0.344f * u) : std::fmaf(u, -0.344f, std::fmaf(v, -0.714f, y));
    return {int(y + 1.402f * v), int(green), int(y + 1.772f * u)};
  }
  if (name == "Nv12ToRgb24" || name == "Nv21ToRgb24" || name == "Nv21ToRgba32") {
    // Adds half of 32 before the shift and shifts green once for both terms. With u = v = 1 blue
    // gains (57 + 16) >> 5 = 2 and green changes by (16 - 34) >> 5 = -1; the variant below gives 1
    // and 0.
    return {y + ((45 * v + 16) >> 5), y + ((16 - 11 * u - 23 * v) >> 5), y + ((57 * u + 16) >> 5)};
  }
  return {y + (45 * v >> 5), y - (23 * v >> 5) - (11 * u >> 5), y + (57 * u >> 5)};
}

// Gives Y, U, V from R, G, B, again unclamped. Pure blue in the last branch has y = 7 * 255 >> 6 =
// 27 and U = (228 * 9 >> 4) + 128 = 256, which needs the clamp in convertPlainly.
Pixel plainYuv(const std::string& name, Pixel p, bool inBlock) {
  const int r = p[0], g = p[1], b = p[2];
  if (name.ends_with("32ToNv21")) {
    const auto sum = [=](double cr, double cg, double cb) -> double {
      return inBlock ? float(cr) * r + float(cg) * g + float(cb) * b
                     : std::fma(b, cb, std::fma(r, cr, g * cg));
    };
    // Luma passes through float before truncation, so a double sum a hair under 255 becomes 255,
    // not 254. Chroma is truncated towards zero before 128 is added: -0.9 gives 128, where a floor
    // would give 127.
    return {int(float(sum(0.299, 0.587, 0.114))), int(sum(-0.1687, -0.3313, 0.5)) + 128,
            int(sum(0.5, -0.4187, -0.0813)) + 128};
  }
  // The weights add up to 64, so white keeps 255. Chroma below is built on this already truncated
  // y.
  const int y = (19 * r + 38 * g + 7 * b) >> 6;
  if (name == "Bgra32ToNv16") return {y, ((b - y) >> 1) + 128, ((r - y) * 7 >> 3) + 128};
  return {y, ((b - y) * 9 >> 4) + 128,
          (name == "Rgba32ToNv16" ? (r - y) * 23 >> 5 : (r - y) * 91 >> 7) + 128};
}

// Backwards, so that the top left pixel of those that share their chroma has the last word.
void convertPlainly(const std::string& name, const TestImage& src, TestImage& dst, u8 alpha) {
  const PixelFormat from = src.record.u32Format, to = dst.record.u32Format;
  const auto [width, height] = sizeOf(dst.record);
  // Conversions with blocks work on whole 2 by 2 blocks, those with pairs on whole column pairs.
  // For 19 by 37 with blocks, column 18 and row 36 stay as constructed, and the byte comparison
  // demands the same of the converter.
  const bool blocks = (isSemiPlanar420(from) && (isRgb(to) || to == kI420)) || from == kI420 ||
                      from == kI422V || (from == kI444 && to != kNv16);
  const bool pairs = blocks || from == kNv16 || from == kI422H || from == kI444;
  for (int y = (blocks ? height & ~1 : height) - 1; y >= 0; --y) {
    for (int x = (pairs ? width & ~1 : width) - 1; x >= 0; --x) {
      Pixel p;
      for (int c = 0; c < 3; ++c) {
        // This conversion uses the chroma of the even row for both rows of a pair: row 3 reads
        // that of row 2.
        const int row = c > 0 && name == "I444ToYuyv" ? y & ~1 : y;
        // Where the last pixel of an odd row has no V, the pixel to its left lends the V of the
        // pair before.
        p[c] = *(byteOf(src, c, x, row) ? byteOf(src, c, x, row) : byteOf(src, c, x - 1, row));
      }
      // The model must change arithmetic at the same column as the converters. Width 19 gives 16
      // in both lines, but width 16 would give 16 here and 8 in the next, which leaves one to
      // eight columns for the tail.
      if (!isRgb(from) && isRgb(to)) p = plainRgb(name, p, x < width / 16 * 16);
      if (isRgb(from) && !isRgb(to)) p = plainYuv(name, p, x < (width - 1) / 8 * 8);
      // Written low byte first, with green split three bits to each byte; the swap puts blue in
      // the top bits. The continue is needed because byteOf knows no byte order for these formats.
      if (to == kB5G6R5 || to == kR5G6B5) {
        if (to == kB5G6R5) std::swap(p[0], p[2]);
        dst.planes[0].at(2 * x, y) = (p[1] << 3 & 0xE0) | p[2] >> 3;
        dst.planes[0].at(2 * x + 1, y) = (p[0] & 0xF8) | p[1] >> 5;
        continue;
      }
      for (int c = 0; c < 3; ++c) {
        if (u8* byte = byteOf(dst, c, x, y)) *byte = clampTo<u8>(p[c]);
      }
      if (familyOf(to) == familyOf(kRgba32)) *byteOf(dst, 3, x, y) = alpha;
    }
  }
}

TEST(Converters, AgreeWithThePlainFormAndWithTheEngine) {
  auto engine = ImgConvertCreate();
  int slots = 0;
  for (const auto& [name, converter] : kConverters) {
    for (const Size size : {Size{2, 2}, {19, 37}, {1043, 4}}) {
      SCOPED_TRACE(name + " at width " + std::to_string(size.width));
      const u8 alpha = converter->to == kArgb32 ? kOpaque : 9;
      const TestImage src(converter->from, size, 5);
      TestImage expected(converter->to, size), dst(converter->to, size),
          banded(converter->to, size);
      const bool refused = size.height % 2 != 0 && kRefuseOddHeights.contains(name);
      // On a refusal expected stays as constructed, so the comparison below shows that the
      // converter left dst alone.
      if (!refused) convertPlainly(name, src, expected, alpha);
      ASSERT_EQ((*converter)(&src.record, &dst.record, alpha), refused ? ImgErrUnsupported : ImgOk);
      ASSERT_EQ(dst.bytes(), expected.bytes());

      const bool known = !refused && ImgConvertSlotOf(&src.record, &dst.record) >= 0;
      ASSERT_EQ(ImgConvertProcess(engine.get(), &src.record, &banded.record, &alpha),
                known ? ImgOk : ImgErrUnsupported);
      ASSERT_TRUE(!known || banded.bytes() == dst.bytes());
      // Counted at one size, so a table entry adds at most one. A conversion that gains or loses
      // its engine slot changes the total.
      slots += known && size.width == 2;
    }
  }
  EXPECT_EQ(slots, 46);
  EXPECT_EQ(ImgConvertDestroy(std::move(engine)), ImgOk);
}

TEST(Converters, RefuseWhatTheyCannotConvertAndWriteNothing) {
  const auto engine = ImgConvertCreate();
  TestImage src(kNv21, {4, 4}), dst(kBgr24, {4, 4});
  const std::vector<u8> before = dst.bytes();
  // Copies the record but not the pixels, so clearing a plane pointer here leaves src usable for
  // the other cases.
  ImageRecord noChroma = src.record;
  noChroma.ppu8Plane[1] = nullptr;
  ImageRecord smaller = withSize(src.record, {4, 2}), narrow = withSize(dst.record, {1, 4});
  const struct {
    const ImageRecord* src;
    ImageRecord* dst;
    ImgStatus status;
  } cases[] = {{nullptr, &dst.record, ImgErrNull},
               {&noChroma, &dst.record, ImgErrNull},
               {&smaller, &dst.record, ImgErrUnsupported},
               {&src.record, &narrow, ImgErrUnsupported},
               {&dst.record, &dst.record, ImgErrUnsupported}};
  for (const auto& c : cases) {
    EXPECT_EQ(ImgNv21ToRgb24(c.src, c.dst), c.status);
    EXPECT_EQ(ImgConvertProcess(engine.get(), c.src, c.dst), c.status);
  }
  EXPECT_EQ(dst.bytes(), before);
}

// In the first case the third row is odd: its luma stays 0 and the chroma comes from the first
// row, where the record form refuses odd heights. In the second, 9 luma bytes and one pair fill 11
// bytes, and the twelfth must stay 0.
TEST(Converters, TakePackedBuffersOfOddSizes) {
  const struct {
    ImgStatus (*convert)(const u8*, u8*, Size);
    Size size;
    std::vector<u8> src, dst;
  } cases[] = {
      {ImgYuyvToI420Packed, {2, 3}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 9, 9, 9}, {1, 3, 5, 7, 0, 0, 2, 4}},
      {ImgI420ToNv12Packed,
       {3, 3},
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 20, 30},
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 20, 30, 0}},
      {ImgSwapRb24Packed, {1, 2}, {1, 2, 3, 4, 5, 6}, {3, 2, 1, 6, 5, 4}},
  };
  for (const auto& c : cases) {
    std::vector<u8> dst(c.dst.size());
    EXPECT_EQ(c.convert(c.src.data(), dst.data(), c.size), ImgOk);
    EXPECT_EQ(dst, c.dst);
    EXPECT_EQ(c.convert(c.src.data(), dst.data(), {0, 2}), ImgErrUnsupported);
  }
}

TEST(Nv41, AveragesAndInterpolatesBothChannels) {
  using Rows = std::vector<std::vector<int>>;  // of V; U is 100 more
  // An Nv41 picture of 8 by 8 has 2 by 2 chroma pairs here, so the ones are filler that would show
  // up if a converter read too far.
  const Rows coarse{{10, 20, 1, 1}, {30, 41, 1, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}};
  const Rows fine{{10, 11, 10, 10}, {12, 13, 10, 11}, {0, 0, 8, 8}, {0, 4, 8, 8}};
  const struct {
    ImgStatus (*convert)(const ImageRecord*, ImageRecord*);
    bool enlarges, inPlace;
    // Shrinking takes the rounded mean of four: (10 + 11 + 12 + 13) / 4 = 11.5 gives 12. Enlarging
    // gives 31 for (20 + 41) / 2 and 25 for the mean of 10, 20, 30 and 41.
    Rows expected;
  } cases[] = {
      {ImgNv21ToNv41, false, true, {{12, 10}, {1, 8}}},
      {ImgNv21ToNv41Cleared, false, false, {{12, 10}, {1, 8}}},
      {ImgNv41ToNv21,
       true,
       false,
       {{10, 10, 15, 20}, {10, 10, 15, 20}, {10, 10, 15, 20}, {20, 20, 25, 31}}},
      {ImgNv41ToNv21BottomUp,
       true,
       true,
       {{10, 15, 20, 20}, {10, 15, 20, 20}, {20, 25, 31, 31}, {30, 36, 41, 41}}},
  };
  for (const auto& c : cases) {
    const auto pairsOf = [](const Rows& v) {
      return test::drawPlane<u8>(
          {2 * int(v.size()), int(v.size())},
          [&](int x, int y) { return v[y][x / 2] + x % 2 * 100; }, 0);
    };
    const auto luma = test::randomPlane<u8>({8, 8}, 0, 255, 1, 0),
               copy = test::flatPlane<u8>({8, 8}, 0, 0);
    auto pairs = pairsOf(c.enlarges ? coarse : fine), other = pairsOf(fine);
    // In place, the destination chroma is the very memory of the source, so a converter that
    // overwrites pairs it has yet to read fails.
    const Plane<u8> result = c.inPlace ? pairs : other;
    const ImageRecord src{c.enlarges ? kNv41 : kNv21, 8, 8, {luma.data, pairs.data}, {8, 8}};
    ImageRecord dst{c.enlarges ? kNv21 : kNv41, 8, 8, {copy.data, result.data}, {8, 8}};
    ImageRecord uneven = withSize(dst, {8, 6});
    EXPECT_EQ(c.convert(&src, &uneven), ImgErrUnsupported);
    ASSERT_EQ(c.convert(&src, &dst), ImgOk);
    const auto expected = pairsOf(c.expected);
    EXPECT_TRUE(test::samePlanes(result.crop(Rect::of(expected.size())), expected));
    EXPECT_TRUE(test::samePlanes(copy, luma));
    // Both bytes lie outside the 4 by 2 corner that shrinking fills. The clearing variant must
    // zero them; the others leave old or converted values there, which are not zero.
    EXPECT_EQ(result.at(4, 0) + result.at(7, 3) == 0, c.convert == ImgNv21ToNv41Cleared);
  }
}

}  // namespace
}  // namespace lowlux::toolkit
