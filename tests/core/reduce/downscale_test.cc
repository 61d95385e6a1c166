/*
 * Runs downscaleFrame on frames computed from formulas and compares what it leaves in output
 * planes filled beforehand. Frame and Small each own their planes and a record pointing into them;
 * fill joins the two, and the tests then read single pixels or whole planes. The prefilled value
 * shows which pixels were not written.
 */
#include "core/reduce/downscale.h"

#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

constexpr u8 kUntouched = 9;

struct Frame {
  // Of the formulas, luma(x, y) takes a pixel and u(x, y) and v(x, y) a chroma pair.
  Frame(Size size, PixelFormat format, auto lumaAt, auto uAt, auto vAt)
      : luma(drawPlane<u8>(size, lumaAt)),
        chroma(drawPlane<u8>({size.width, size.height / 2},
                             [=](int x, int y) {
                               // x counts bytes, two to a pair: where U has the odd bytes, byte 5
                               // is U of pair 2.
                               return x % 2 == uOffset(format) ? uAt(x / 2, y) : vAt(x / 2, y);
                             })),
        record{
            format, size.width, size.height, {luma.data, chroma.data}, {luma.pitch, chroma.pitch}} {
  }

  // The record's initialiser reads these planes, so they must be declared before it.
  OwnedPlane<u8> luma, chroma;
  ImageRecord record;
};

Frame rampFrame(Size size, PixelFormat format) {
  return {size, format, [](int x, int y) { return x + 10 * y; },
          [](int x, int y) { return 20 + 3 * x + 9 * y; },
          [](int x, int y) { return 200 - 6 * x - 3 * y; }};
}

struct Small {
  explicit Small(Size size)
      : y(flatPlane(size, kUntouched)),
        first(flatPlane(size, kUntouched)),
        second(flatPlane(size, kUntouched)),
        brightness(flatPlane(size, kUntouched)),
        record{kI444,
               size.width,
               size.height,
               {y.data, first.data, second.data},
               {y.pitch, first.pitch, second.pitch}} {}

  Result fill(const Frame& frame, int factor, std::optional<Rect> region = std::nullopt) {
    return downscaleFrame(frame.record, record, brightness, factor, region);
  }
  std::array<int, 3> at(int col, int row) const {
    return {y.at(col, row), first.at(col, row), second.at(col, row)};
  }

  OwnedPlane<u8> y, first, second, brightness;
  ImageRecord record;
};

// Pixel (1, 1) covers columns and rows factor to 2 * factor - 1, at most 15. At factor 4 the whole
// block's luma mean would be 60.5, but 55 is expected: the table also fixes which samples are
// taken.
TEST(Downscale, EachFactorAveragesItsOwnSamples) {
  // Y, U and V of output pixel (1, 1).
  const std::array<int, 3> kExpected[] = {{11, 20, 200},  {27, 32, 191}, {44, 38, 186},
                                          {55, 50, 177},  {76, 55, 172}, {87, 67, 163},
                                          {109, 75, 157}, {121, 84, 152}};
  for (int factor = 1; factor <= 8; ++factor) {
    for (const PixelFormat format : {kNv21, kNv12}) {
      Small small({2, 2});
      ASSERT_EQ(small.fill(rampFrame({16, 16}, format), factor), kOk);
      auto expected = kExpected[factor - 1];
      if (format == kNv12 && factor >= 7) std::swap(expected[1], expected[2]);
      EXPECT_EQ(small.at(1, 1), expected) << "factor " << factor;
    }
  }
}

// Odd columns take U's mean with the pair before, (35 + 32) / 2 = 33, and even columns V's, (185 +
// 191) / 2 = 188. The region's first pair has none before it inside and stays unmixed.
TEST(Downscale, FullSizeMixesChromaWithThePairBeforeInsideTheRegion) {
  Small small({4, 1});
  ASSERT_EQ(small.fill(rampFrame({8, 4}, kNv21), 1, Rect{2, 2, 6, 3}), kOk);
  EXPECT_TRUE(samePlanes(small.y, planeFromRows<u8>({{22, 23, 24, 25}})));
  EXPECT_TRUE(samePlanes(small.first, planeFromRows<u8>({{32, 32, 35, 33}})));
  EXPECT_TRUE(samePlanes(small.second, planeFromRows<u8>({{191, 191, 188, 185}})));
}

// With V at 255, red is 76 + 1.402 * 127 = 254; with U at 255, blue is clamped to 255.
TEST(Downscale, BrightnessIsTheLargestChannel) {
  const auto flat = [](int value) { return [=](int, int) { return value; }; };
  const int kCases[][4] = {{128, 128, 128, 128}, {76, 85, 255, 254}, {200, 255, 128, 255}};
  for (const auto& [y, u, v, expected] : kCases) {
    Small small({2, 1});
    ASSERT_EQ(small.fill({{16, 8}, kNv12, flat(y), flat(u), flat(v)}, 8), kOk);
    EXPECT_EQ(small.brightness.at(1, 0), expected);
  }
}

// Of 30 columns only 16 form a whole pair of blocks. The 4 rows left over fill no block, so the
// second output row copies the first, except in brightness.
TEST(Downscale, Factor8TakesWholePairsOfBlocksAndRepeatsARowForTheRest) {
  Small small({3, 2});
  ASSERT_EQ(small.fill(rampFrame({30, 12}, kNv21), 8), kOk);
  EXPECT_TRUE(samePlanes(small.y, planeFromRows<u8>({{33, 41, kUntouched}, {33, 41, kUntouched}})));
  EXPECT_EQ(small.at(1, 1), small.at(1, 0));
  EXPECT_EQ(small.brightness.at(1, 1), kUntouched);
}

TEST(Downscale, OverhangingBlocksRepeatTheEdgeAndStayInsideTheOutput) {
  const auto flat = [](int, int) { return 128; };
  const Frame frame({22, 10}, kNv21, flat, flat, flat);
  for (int factor = 1; factor <= 7; ++factor) {
    Small small({ceilDiv(22, factor), ceilDiv(10, factor)});
    ASSERT_EQ(small.fill(frame, factor), kOk);
    // From factor 5 the average of 128 comes out as 127.
    const auto expected = flatPlane<u8>(small.y.size(), factor < 5 ? 128 : 127);
    EXPECT_TRUE(samePlanes(small.y, expected)) << "factor " << factor;
    EXPECT_TRUE(samePlanes(small.second, expected)) << "factor " << factor;
  }
}

TEST(Downscale, WritesNothingWhenItCannotWork) {
  Frame frame = rampFrame({32, 32}, kNv21);
  Small small({2, 2});
  EXPECT_EQ(small.fill(frame, 0), kInvalidArgument);
  EXPECT_EQ(small.fill(frame, 2, Rect{-2, 0, 8, 8}), kInvalidArgument);
  // kOk does not prove that pixels were written: this factor and the format below return it too.
  EXPECT_EQ(small.fill(frame, 9), kOk);
  frame.record.u32Format = kGray8;
  EXPECT_EQ(small.fill(frame, 2), kOk);
  EXPECT_TRUE(samePlanes(small.y, flatPlane({2, 2}, kUntouched)));
}

// 43 whole pairs and 3 whole rows of blocks leave nothing out and repeat nothing.
TEST(Downscale, LumaAloneEqualsTheFramesFirstPlane) {
  Random random;
  const auto noise = [&](int x, int) { return x < 8 ? 255 : random.between(0, 255); };
  const Frame frame({8 * 86, 24}, kNv21, noise, noise, noise);
  Small small({86, 3});
  ASSERT_EQ(small.fill(frame, 8), kOk);
  auto luma = flatPlane<u8>({86, 3}, 0);
  downscaleLumaBy8(frame.luma, luma);
  EXPECT_TRUE(samePlanes(luma, small.y));
}

}  // namespace
}  // namespace lowlux
