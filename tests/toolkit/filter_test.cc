/*
 * Runs the plane filters on small inputs and compares them with values worked out by hand or with
 * a plain formula written here. Most tests build a source, call the filter and compare whole
 * planes, so bytes that must stay untouched are covered along with those that change. Destinations
 * are often filled with a value the result should not contain, which exposes skipped pixels.
 * Several expected values depend on truncation, edge handling or clipping, so a change to any of
 * these in a filter shows up as a difference of one or as a wrong border.
 */
#include "support/planes.h"
#include "toolkit/convert/hsl.h"
#include "toolkit/filter/affine_warp.h"
#include "toolkit/filter/box_mean.h"
#include "toolkit/filter/colour_table.h"
#include "toolkit/filter/differences.h"
#include "toolkit/filter/gaussian.h"
#include "toolkit/filter/integral.h"
#include "toolkit/filter/neighbourhood.h"

namespace lowlux::toolkit {
namespace {

using namespace test;
using Rows = std::vector<std::vector<u8>>;

TEST(Filters3x3, GiveTheirExactValues) {
  using Filter = std::function<ImgStatus(ConstPlane<u8>, Plane<u8>)>;
  auto work = flatPlane<u8>({4, 3}, 0);
  // Lets filters that take a work plane share the signature of the others, and runs them with
  // source and destination in the same memory. The copy comes first because the filter then sees
  // nothing but dst.
  const auto inPlace = [&](auto filter) -> Filter {
    return [&, filter](ConstPlane<u8> src, Plane<u8> dst) {
      copyPlane(src, dst);
      return filter(dst, dst, work.rows({0, dst.height}));
    };
  };
  // The blurs do not give the exact mean: (10 + 20 + 30) / 3 is 20, yet the top edge expects 19.
  // Sobel halves the sum of both gradients: at the 200 they are 140 and 180, which gives 160. The
  // last three filters keep the source values along the border.
  const std::pair<Filter, Rows> cases[] = {
      {inPlace(ImgMax3x3), {{200, 200, 200, 70}, {200, 200, 255, 255}, {200, 200, 255, 255}}},
      {inPlace(ImgMin3x3), {{10, 10, 20, 30}, {0, 0, 20, 30}, {0, 0, 60, 60}}},
      {inPlace(ImgBlur3x3), {{10, 19, 29, 40}, {19, 60, 93, 121}, {0, 59, 144, 255}}},
      {ImgMedian3x3, {{10, 20, 30, 40}, {50, 50, 70, 70}, {0, 80, 100, 255}}},
      {ImgSobel3x3, {{10, 20, 30, 40}, {50, 160, 240, 70}, {0, 80, 100, 255}}},
      {ImgMean3x3, {{10, 20, 30, 40}, {50, 60, 93, 70}, {0, 80, 100, 255}}},
  };
  auto src = planeFromRows<u8>({{10, 20, 30, 40}, {50, 200, 60, 70}, {0, 80, 100, 255}});
  for (const auto& [filter, expected] : cases) {
    auto dst = flatPlane<u8>(src.size(), 0);
    EXPECT_EQ(filter(src.rows({0, 1}), dst.rows({0, 1})), ImgErrUnsupported);
    ASSERT_EQ(filter(src, dst), ImgOk);
    EXPECT_TRUE(samePlanes(dst, planeFromRows(expected)));
  }
  EXPECT_EQ(ImgMax3x3(src, src, {}), ImgErrNull);
}

// Multiplies the window sum by a reciprocal that is rounded down. For nine pixels of 255, bits =
// 23 and half = 0 the factor is 932067 and the result 254; with bits = 22 and half = 1 << 21 it is
// 255.
OwnedPlane<u8> plainBoxMean(ConstPlane<u8> src, int radius, int bits, i64 half) {
  return drawPlane<u8>(src.size(), [&](int x, int y) {
    const i64 sum = test::plainWindowSum(src, x, y, radius, radius);
    return (sum * ((1 << bits) / ((2 * radius + 1) * (2 * radius + 1))) + half) >> bits;
  });
}

TEST(BoxMeans, AgreeWithThePlainFormAlsoWhereTheWindowLeavesThePlane) {
  for (const auto& [size, side] : {std::pair{Size{4, 4}, 3}, {{6, 40}, 9}, {{30, 4}, 21}}) {
    auto src = randomPlane<u8>(size, 0, 255), dst = flatPlane<u8>(size, 0);
    // ImgBoxMean narrows a window that is wider than the plane: side 9 at width 6 gives min(9, 5)
    // / 2, a radius of 2. ImgBoxMeanThreaded below keeps radius 4 for the same plane, so the two
    // need separate expectations.
    const auto truncated = plainBoxMean(src, std::min(side, size.width - 1) / 2, 23, 0);
    std::vector<u8> scratch(boxMeanScratchBytes(side, size.width));
    ASSERT_EQ(ImgBoxMean(src, dst, scratch, side), ImgOk);
    EXPECT_TRUE(samePlanes(dst, truncated));
    // The sides in the table are odd, so one more is even and has no centre pixel.
    EXPECT_EQ(ImgBoxMean(src, dst, scratch, side + 1), ImgErrUnsupported);

    // The odd bytes hold their own column number, so chroma that is averaged or moved becomes
    // visible.
    const auto yuyvOf = [](ConstPlane<u8> luma) {
      return drawPlane<u8>({2 * luma.width, luma.height},
                           [&](int x, int y) { return x % 2 ? x : luma.at(x / 2, y); });
    };
    auto yuyv = yuyvOf(src);
    ASSERT_EQ(ImgBoxMeanYuyvLuma(yuyv, scratch, side), ImgOk);
    EXPECT_TRUE(samePlanes(yuyv, yuyvOf(truncated)));

    ASSERT_EQ(ImgBoxMeanThreaded(src, dst, side / 2), ImgOk);
    EXPECT_TRUE(samePlanes(dst, plainBoxMean(src, side / 2, 22, 1 << 21)));
  }
  auto wide = flatPlane<u8>({300, 4}, 0);
  std::vector<u8> scratch(boxMeanScratchBytes(259, 300));
  // The side is odd and fits in the 300 columns, so it is the size of the window itself that is
  // refused.
  EXPECT_EQ(ImgBoxMean(wide, wide, scratch, 259), ImgErrUnsupported);

  const u8 row[] = {1, 2, 4, 8, 16};
  std::array<u16, 6> sums;
  // Sums three neighbours and repeats the end values: over 1, 2, 4 this is 1 + 1 + 2, 1 + 2 + 4
  // and 2 + 4 + 4. The even variant does the same over 1, 4, 16.
  ImgBoxSumRow(row, &sums[0], 1, 3);
  ImgBoxSumRowEven(row, &sums[3], 1, 3);
  EXPECT_EQ(sums, (std::array<u16, 6>{4, 7, 10, 6, 21, 36}));
}

TEST(ImgBoxMeanThreaded, KeepsAFlatPlaneUnderEveryWindowItTakes) {
  auto flat = flatPlane<u8>({2052, 2}, 255), dst = flatPlane<u8>(flat.size(), 0);
  // plainBoxMean cannot serve here. With 22 bits a flat 255 would drop to 254 at radius 49, and at
  // 2051 the window has more than 1 << 22 pixels, so the reciprocal would be 0.
  for (const int radius : {49, 400, 2051}) {
    ASSERT_EQ(ImgBoxMeanThreaded(flat, dst, radius), ImgOk);
    EXPECT_TRUE(samePlanes(dst, flat)) << radius;
  }
  EXPECT_EQ(ImgBoxMeanThreaded(flat, dst, 2052), ImgErrUnsupported);
}

TEST(ImgBoxMeanYuyvPow2, KeepsUAndVInTheirBytes) {
  auto image = drawPlane<u8>({8, 4}, [](int x, int y) {
    return std::array{0, 100, 0, 200}[x % 4] + x / 2 + 4 * y;
  });
  auto expected = clonePlane(nullptr, image);
  // The 3 is the rounded mean of the luma 0, 1, 4 and 5. The 203 is the mean of V 201 and 205, and
  // the 102 that of U 100 and 104 from the pair to the left. Bytes outside this crop must keep
  // their values.
  copyPlane(planeFromRows<u8>({{3, 203, 4, 102}, {7, 207, 8, 106}}).view(),
            expected.crop({2, 1, 6, 3}));
  // The tables have one row and one column more than the 4 by 4 luma and the 2 by 4 chroma
  // samples.
  OwnedPlane<u32> y(nullptr, {5, 5}), u(nullptr, {3, 5}), v(nullptr, {3, 5});
  EXPECT_EQ(ImgBoxMeanYuyvPow2({}, y, u, v, 0), ImgErrUnsupported);
  ASSERT_EQ(ImgBoxMeanYuyvPow2(image, y, u, v, 1), ImgOk);
  EXPECT_TRUE(samePlanes(image, expected));
}

TEST(ImgGaussian7x7F32, SpreadsAnImpulseAndCopiesCorners) {
  auto plane = drawPlane<float>({9, 9}, [](int x, int y) { return x == 4 && y == 4; });
  auto work = flatPlane<float>({9, 9}, 0);
  ASSERT_EQ(ImgGaussian7x7F32(plane, plane, work), ImgOk);
  // One step beside the impulse the result is the centre weight times the weight next to it.
  EXPECT_NEAR(plane.at(3, 4), 0.342600 * 0.237300, 1e-6);
  // Column 2 is closer to the edge than the radius of 3, so it is filtered downwards only and
  // never sees the impulse in column 4.
  EXPECT_EQ(plane.at(2, 4), 0);
  fillPlane(plane, 1);
  ASSERT_EQ(ImgGaussian7x7F32(plane, plane, work), ImgOk);
  // The top row is filtered along the row only, and the weights add up to one float step below 1.
  // The corner at (2, 2) is copied, so it keeps exactly 1.
  EXPECT_EQ(plane.at(4, 0), 1 - 0x1p-24f);
  EXPECT_EQ(plane.at(2, 2), 1);
}

TEST(ImgPyramidDown, MirrorsTheTopRepeatsTheRestAndSkipsAnEvenEnd) {
  // Each term tests one edge under the weights 1, 4, 6, 4, 1 over 16. Row 1 counts twice for the
  // top row, 16 * 8 / 16 = 8, while column 1 counts once at the left, 160 * 4 / 16 = 40, together
  // 48. In the last row 32 * 11 / 16 = 22. A read of the 255 in row or column 5 would raise the
  // results.
  const auto src = drawPlane<u8>({6, 6}, [](int x, int y) {
    return x == 5 || y == 5 ? 255 : 16 * (y == 1) + 160 * (x == 1) + 32 * (y == 4);
  });
  auto dst = flatPlane<u8>({3, 3}, 0);
  std::array<u8, 15> work;
  ASSERT_EQ(ImgPyramidDown(work, src, dst), ImgOk);
  EXPECT_TRUE(samePlanes(dst, planeFromRows<u8>({{48, 48, 8}, {46, 46, 6}, {62, 62, 22}})));
}

TEST(AffineWarps, FollowTheInverseMatrix) {
  // Starts at 1, so a 0 in the result can only mean a position outside the source.
  const auto src = randomPlane<u8>({6, 6}, 1, 255);
  // The matrices map source to destination, and the lambdas say which source pixel is read back.
  // The third has determinant 1 * 4 - 2 * 2 = 0 and the fourth a NaN; both must read the first
  // pixel everywhere. The last has an inverse so large that positions other than the origin land
  // far outside.
  const std::pair<AffineMatrix, std::function<int(int, int)>> cases[] = {
      {{1, 0, 0.5f, 0, 1, 0},
       [&](int x, int y) { return x ? (src.at(x - 1, y) + src.at(x, y)) / 2 : 0; }},
      {{0, -1, 5, 1, 0, 0}, [&](int x, int y) { return src.at(y, 5 - x); }},
      {{1, 2, 3, 2, 4, 6}, [&](int, int) { return src.at(0, 0); }},
      {{NAN, 0, 0, 0, 1, 0}, [&](int, int) { return src.at(0, 0); }},
      {{1e-15f, 0, 0, 0, 1e-15f, 0}, [&](int x, int y) { return x + y ? 0 : src.at(0, 0); }},
  };
  auto dst = flatPlane<u8>({6, 6}, 9);
  for (const auto& [matrix, expected] : cases) {
    ASSERT_EQ(ImgWarpAffineU8(src, dst, matrix), ImgOk);
    EXPECT_TRUE(samePlanes(dst, drawPlane<u8>({6, 6}, expected)));
  }
  EXPECT_EQ(ImgWarpAffineU8(src, dst.rows({0, 4}), {}), ImgErrUnsupported);
}

TEST(AffineWarps, MoveWholePixelsAndTheirChroma) {
  const AffineMatrix twoRight{1, 0, 2, 0, 1, 0};
  auto src = randomPlane<u8>({24, 6}, 1, 255), dst = flatPlane<u8>({24, 6}, 9);
  const auto expectMoved = [&](Rect area, int bytes) {
    EXPECT_TRUE(samePlanes(dst.crop(area), drawPlane<u8>(area.size(), [&](int x, int y) {
                             return x < bytes ? 0 : src.crop(area).at(x - bytes, y);
                           })));
  };
  ASSERT_EQ(ImgWarpAffine32(src, dst, twoRight), ImgOk);
  expectMoved({0, 0, 24, 6}, 8);
  // These areas of one buffer do not overlap, so both calls can be checked together at the end.
  // Two luma pixels are one chroma sample: two bytes for a pair, one in a separate plane.
  const Rect y{0, 0, 6, 6}, pairs{6, 0, 12, 3}, u{12, 0, 15, 3}, v{15, 0, 18, 3};
  ASSERT_EQ(ImgWarpAffineSemiPlanar({src.crop(y), src.crop(pairs)}, {dst.crop(y), dst.crop(pairs)},
                                    twoRight),
            ImgOk);
  ASSERT_EQ(ImgWarpAffinePlanar({src.crop(y), src.crop(u), src.crop(v)},
                                {dst.crop(y), dst.crop(u), dst.crop(v)}, twoRight),
            ImgOk);
  for (const auto& [area, bytes] : {std::pair{y, 2}, {pairs, 2}, {u, 1}, {v, 1}})
    expectMoved(area, bytes);
}

TEST(Hsl, EveryEntryGivesTheKnownColours) {
  const std::array<u8, 24> bgr{0,   0,   255, 0,   255, 0,   255, 0, 0,   0,   128, 255,
                               100, 100, 100, 128, 0,   255, 200, 0, 200, 248, 252, 248};
  // Hue runs to 170 for blue, which grey also gets. Red with more blue than green would have a
  // negative hue; it is held at 0 instead of wrapping round, as the sixth and seventh colours
  // show.
  const std::array<u8, 24> expected{0,   255, 128, 85, 255, 128, 170, 255, 128, 21, 255, 128,
                                    170, 0,   100, 0,  255, 128, 0,   254, 100, 85, 102, 250};
  std::array<u8, 24> hsl{}, planar{};
  std::array<std::array<u8, 8>, 3> lanes;
  for (int i = 0; i < 24; ++i) lanes[i % 3][i / 3] = bgr[i];
  ImgBgrToHsl8(bgr, hsl);
  ImgBgrToHsl8Planar(lanes[0], lanes[1], lanes[2], planar);
  EXPECT_EQ(hsl, expected);
  EXPECT_EQ(planar, expected);

  auto dst = flatPlane<u8>({12, 4}, 0);
  // Looks at hue and lightness of the last pixel, which a loop that stops early would leave at 0.
  const auto last = [&](ImgStatus status) {
    return std::array<int, 3>{status, dst.at(9, 3), dst.at(11, 3)};
  };
  // The five top bits are widened to 248, not 255, so lightness is 124. Read as blue they give hue
  // 170.
  const auto red = flatPlane<u16>({4, 4}, 0xF800);
  const auto white = flatPlane<u8>({12, 4}, 255), grey = flatPlane<u8>({2, 2}, 128);
  EXPECT_EQ(last(ImgRgb565ToHsl(red, dst)), (std::array{0, 0, 124}));
  EXPECT_EQ(last(ImgBgr565ToHsl(red, dst)), (std::array{0, 170, 124}));
  EXPECT_EQ(last(ImgI420ToHsl(white, grey, grey, dst)), (std::array{0, 170, 255}));
  // A pitch of 0 makes all four rows read the first four colours, so the last pixel is the fourth
  // one.
  EXPECT_EQ(last(ImgBgr24ToHsl({bgr.data(), 12, 4, 0}, dst)), (std::array{0, 21, 128}));
  EXPECT_EQ(ImgBgr24ToHsl(white, dst.rows({0, 2})), ImgErrUnsupported);
}

TEST(ColourTable, LooksUpPixelsOrBlocks) {
  const auto y = planeFromRows<u8>({{255, 0, 32, 255}, {255, 255, 255, 32}});
  const auto u = flatPlane<u8>({2, 2}, 255), v = planeFromRows<u8>({{255, 8}, {255, 8}});
  const auto mask = flatPlane<u8>({4, 2}, 9);
  ImageRecord image{
      kI422H, 4, 2, {y.data, u.data, v.data, mask.data}, {y.pitch, u.pitch, v.pitch, mask.pitch}};
  ColourTable table{};
  table[8191] = 0x105;
  // The index holds three bits of Y, five of U and five of V: 32 >> 5 = 1, 255 >> 3 = 31 and 8 >>
  // 3 = 1. Of the 0x105 above, the mask keeps the low byte, 5.
  table[1 << 10 | 31 << 5 | 1] = 7;
  // The rectangle is clipped to the picture, and pixels outside it become 0 rather than keep their
  // 9.
  ASSERT_EQ(ImgColourTableMask(&image, &table, Rect{1, 1, 50, 50}), ImgOk);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{0, 0, 0, 0}, {0, 5, 0, 7}})));
  // A block uses the luma of one pixel. The mean of 32, 255, 255 and 32 is 143, whose entry is
  // empty, so averaging would give 0 instead of 7.
  ASSERT_EQ(ImgColourTableMaskHalf(&image, &table), ImgOk);
  EXPECT_TRUE(samePlanes(mask, planeFromRows<u8>({{5, 5, 7, 7}, {5, 5, 7, 7}})));
  image.u32Format = kI444;
  EXPECT_EQ(ImgColourTableMask(&image, &table), ImgErrNull);
}

TEST(ImgApplyMaskedCurve, MovesLumaAndOneChromaByteUnderTheMask) {
  std::array<i32, 256> curve;
  curve.fill(200);
  const auto mask = planeFromRows<u8>({{255, 255, 0, 0}, {255, 255, 0, 0}});
  // The sign of the strength decides which byte of the pair moves. Luma ends at 199, not 200,
  // because a mask of 255 counts as 255 / 256: 8 + (192 * 255 >> 8).
  for (const auto& [strength, first, second] : {std::array{1024, 140, 109}, {-1024, 144, 100}}) {
    std::vector<u8> image{8, 8, 8, 8, 8, 8, 8, 8, 140, 100, 140, 100};
    ImgApplyMaskedCurve({{4, 2}, 4, 4, image.data()}, mask, curve, strength);
    EXPECT_EQ(image,
              (std::vector<u8>{199, 199, 8, 8, 199, 199, 8, 8, u8(first), u8(second), 140, 100}));
  }
}

TEST(Integrals, SumThePlaneOrItsClippedRectangle) {
  const auto src = planeFromRows<u8>({{1, 2}, {3, 4}});
  auto integral = flatPlane<u32>({3, 3}, 9);
  ASSERT_EQ(ImgIntegral(src, integral), ImgOk);
  EXPECT_TRUE(samePlanes(integral, planeFromRows<u32>({{0, 0, 0}, {0, 1, 3}, {0, 4, 10}})));
  // Clipping leaves column 1 of both rows, so the sums are 2 and 2 + 4. The table keeps its full
  // size, and the 1 and 4 from the call before must be overwritten with 0.
  ASSERT_EQ(ImgIntegralRect(src, integral, Rect{1, -5, 9, 9}), ImgOk);
  EXPECT_TRUE(samePlanes(integral, planeFromRows<u32>({{0, 0, 0}, {0, 0, 2}, {0, 0, 6}})));
}

TEST(Differences, GiveTheirExactValues) {
  const auto a = planeFromRows<u8>({{10, 20}, {30, 40}}),
             b = planeFromRows<u8>({{13, 10}, {0, 255}});
  auto c = flatPlane<u8>({2, 2}, 25), dst = flatPlane<u8>({2, 2}, 9);
  ASSERT_EQ(ImgAbsDiff(a, b, dst), ImgOk);
  EXPECT_TRUE(samePlanes(dst, planeFromRows<u8>({{3, 10}, {30, 215}})));
  // Clipped to column 0, where the smallest differences are |10 - 13| = 3 and |30 - 25| = 5. The
  // other column is set to 0.
  ASSERT_EQ(ImgMinAbsDiff3Rect(a, b, c, dst, Rect{-1, 0, 1, 7}), ImgOk);
  EXPECT_TRUE(samePlanes(dst, planeFromRows<u8>({{3, 0}, {5, 0}})));

  // Between the four of `a`, at a quarter across and half way down, lies 22.5.
  const auto gradients = planeFromRows<u32>({{2, u32(-3)}});
  GradientSystem system;
  GradientSums sums;
  // The weights are parts of 256 for the left and upper neighbours, so 192 means a quarter across.
  // The difference 25 - 22.5 times the gradient 2 and 256 gives 1280; with -3 it gives -1920,
  // stored modulo 1 << 32.
  ASSERT_EQ(ImgDiffGradSystem(c.crop({0, 0, 1, 1}), a, gradients, {192, 128}, system), ImgOk);
  ASSERT_EQ(ImgDiffGradSums(c.crop({0, 0, 1, 1}), a, gradients, {192, 128}, sums), ImgOk);
  EXPECT_EQ((std::array{sums.eg0, sums.eg1, system.g00, system.g01, system.g11}),
            (std::array{1280u, u32(-1920), 4u, u32(-6), 9u}));

  auto ramp = drawPlane<u8>({16, 1}, [](int x, int) { return x; }), even = flatPlane<u8>({8, 1}, 0);
  ASSERT_EQ(ImgExtractEvenBytes(ramp, even), ImgOk);
  EXPECT_EQ(even.at(7, 0), 14);
  EXPECT_EQ(ImgExtractEvenBytes(ramp, even.crop({0, 0, 7, 1})), ImgErrUnsupported);
}

}  // namespace
}  // namespace lowlux::toolkit
