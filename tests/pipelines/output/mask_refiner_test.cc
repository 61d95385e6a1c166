/*
 * Checks the mask refiner as a whole and in its stages. The stages reduce the picture to small
 * maps of luma and extreme channels, turn these and an edge mask into weights, fit lines that give
 * a weight from a luma, and finally push each 2 x 2 block away from the threshold. That last stage
 * is compared with a plain model in 64 bits, and the others with values worked out by hand.
 */
#include "pipelines/output/mask_refiner.h"

#include "pipelines/output/refiner_blocks.h"
#include "pipelines/tones/spline_curve.h"
#include "support/planes.h"

namespace lowlux::test {
namespace {

// Luma and chroma have different pitches.
struct Picture {
  OwnedPlane<u8> luma, chroma;
  PixelFormat format = kNv21;

  // Writing through the record changes the planes even of a const Picture, which the grey test
  // makes use of.
  ImageRecord record() const {
    return {format, luma.width, luma.height, {luma.data, chroma.data}, {luma.pitch, chroma.pitch}};
  }
};

Picture greyPicture(Size size, auto lumaAt) {
  return {drawPlane<u8>(size, lumaAt), flatPlane<u8>({size.width, size.height / 2}, 128, 6)};
}

Picture randomPicture(Size size, PixelFormat format) {
  return {randomPlane<u8>(size, 0, 255, 1),
          randomPlane<u8>({size.width, size.height / 2}, 0, 255, 2, 6), format};
}

// With true divisions, and in 64 bits so that an overflow of the fast form shows.
void refineBlockPlainly(Picture& picture, int c, int r, const WeightLines& lines,
                        const RefinerSettings& settings, const std::vector<u16>& curve) {
  const bool vFirst = picture.format == kNv21;
  u8& u = picture.chroma.at(2 * c + vFirst, r);
  u8& v = picture.chroma.at(2 * c + !vFirst, r);
  // The top left luma sample stands for all four of the block. It is copied, as the last step
  // overwrites it.
  const i64 y0 = picture.luma.at(2 * c, 2 * r), t = settings.threshold;
  // One node serves two blocks each way. An even block counts its node twice; an odd one adds the
  // node below for the slope, held at the last row, and the node to the right for the offset.
  const i64 slopes = lines.slope.at(c / 2, r / 2) + lines.slope.clampedRow(r / 2 + r % 2)[c / 2];
  const i64 offsets = lines.offset.at(c / 2, r / 2) + lines.offset.at(c / 2 + c % 2, r / 2);
  // The sums hold twice the weight in 1024ths, hence 2048. Only the weight is held at 0, not the
  // contrast: weight 100 with contrast 100 gives 2 * (100 + 500) = 1200, while weight 0 with
  // contrast -100 gives -1000, which still leaves s + 1024 positive below.
  const i64 s =
      2 * (std::max<i64>((slopes * y0 + offsets + 1024) / 2048, 0) + 5 * settings.contrast);
  // With a threshold of 0 or more, a luma of 0 is not above it, so there is no division by 0. For
  // 125 over 100 the excess is 819 of 4096.
  const i64 excess = y0 > t ? i64(float((y0 - t) * 4096) / float(y0)) : 0;
  // The share of the push, in 4096ths, that goes to the colour channels; the luma gets the rest.
  // It runs from 1229 to 3482, so neither k nor 4096 - k is a zero divisor. An excess of 819 gives
  // 1146 + 1229 = 2375.
  const i64 k = std::min<i64>(excess * 717 / 512, 2253) + 1229;

  const auto term = [](int chroma, double weight) {
    return i64((chroma - 128) * weight * 256 + 128);
  };
  const auto toned = [&](i64 terms) -> i64 {
    const i64 channel = clampTo<u16>(y0 * 256 + terms);
    return curve[clampTo<u16>(channel + s * (channel - t * 256) / (4194304 / k))];
  };
  const i64 red = toned(term(v, 1.402)), green = toned(term(u, -0.344136) + term(v, -0.714136)),
            blue = toned(term(u, 1.772));
  const i64 y = s * (y0 - t) * 256 / (4194304 / (4096 - k)) +
                (1225 * red + 2404 * green + 467 * blue + 2048) / 4096;
  // The factors of each chroma sum add up to 0 and those of the luma to 4096, so equal channels
  // give 128.
  u = clampTo<u8>(((-691 * red - 1357 * green + 2048 * blue + 2048) / 4096 + 32896) / 256);
  v = clampTo<u8>(((2048 * red - 1715 * green - 333 * blue + 2048) / 4096 + 32896) / 256);
  // Differences from the top left sample are scaled by (s + 1024) / 1024, so they keep their size
  // at s = 0.
  forEachSample([&](u8& p) { p = clampTo<u8>((y + 128 + (p - y0) * (s + 1024) / 4) / 256); },
                picture.luma.crop({2 * c, 2 * r, 2 * c + 2, 2 * r + 2}));
}

TEST(MaskRefiner, BlocksMatchThePlainForm) {
  const struct {
    PixelFormat format;
    RefinerSettings settings;
    int steepest;
  } kCases[] = {
      {kNv21, {.threshold = 100}, 1},
      {kNv12, {.threshold = 37, .contrast = -100, .brightness = 100}, 1},
      {kNv21, {.threshold = 0, .contrast = 100, .brightness = -100}, 29},
      {kNv12, {.threshold = 255, .contrast = 100, .brightness = 20}, 29},
  };
  // The extra column gives odd blocks at the right edge a neighbour: block 277 reads nodes 138 and
  // 139.
  constexpr Size kSize{556, 120}, kLines{kSize.width / 4 + 1, kSize.height / 4};
  for (const auto& [format, settings, steepest] : kCases) {
    SCOPED_TRACE(settings.threshold);
    const int top = steepest * 1024;
    // The lines are in 1024ths: slopes run from -0.5 to 1, or to 29 times that in the steep cases.
    const WeightLines lines{randomPlane<i32>(kLines, -top / 2, top, 3),
                            randomPlane<i32>(kLines, -top * 100, top * 255, 4)};
    std::vector<u16> curve(65536);
    buildSplineCurve(curve, settings.brightness);
    Picture actual = randomPicture(kSize, format), expected = randomPicture(kSize, format);

    BlockRefiner(nullptr, settings).refineMaskRows(actual.record(), lines, {0, kSize.height / 2});
    for (int r = 0; r < kSize.height / 2; ++r) {
      for (int c = 0; c < kSize.width / 2; ++c) {
        refineBlockPlainly(expected, c, r, lines, settings, curve);
      }
    }
    EXPECT_TRUE(samePlanes(actual.luma, expected.luma));
    EXPECT_TRUE(samePlanes(actual.chroma, expected.chroma));
  }
}

TEST(MaskRefiner, PushesGreyAwayFromTheThreshold) {
  const struct {
    // Without edges 200 still becomes 201: the half that each chroma term adds and the half for
    // rounding make up a whole level. With them s is 200, and 200 * (200 - 100) / 1024 adds about
    // 19.5 more.
    int luma, edges, expected;
  } kCases[] = {{200, 0, 201}, {200, 255, 220}, {50, 255, 41}, {100, 255, 101}, {255, 255, 255}};
  for (const auto& [luma, edges, expected] : kCases) {
    const Picture picture = greyPicture({32, 16}, [level = luma](int, int) { return level; });
    refineMask(nullptr, picture.record(), flatPlane<u8>({4, 2}, edges).view(),
               {.gain = 20, .threshold = 100});
    EXPECT_TRUE(samePlanes(picture.luma, flatPlane<u8>({32, 16}, expected))) << luma;
    EXPECT_TRUE(samePlanes(picture.chroma, flatPlane<u8>({32, 8}, 128))) << luma;
  }
}

TEST(MaskRefiner, MapsHoldTheExtremeChannelsNearby) {
  // The sample of 168 is 40 above neutral. As U it raises blue by 1.772 * 40 to 171 and lowers
  // green to 87; as V it raises red by 1.402 * 40 to 156 and lowers green to 72.
  for (const auto& [format, lowest, highest] : {std::tuple{kNv12, 87, 171}, {kNv21, 72, 156}}) {
    Picture picture = greyPicture({40, 240}, [](int, int) { return 100; });
    picture.format = format;
    // Pair 6 of row 10 belongs to luma (12, 20), which is sample (3, 5) of maps a quarter of the
    // size.
    picture.chroma.at(12, 10) = 168;
    picture.luma.at(13, 20) = picture.luma.at(12, 21) = 255;  // between the samples

    const RefineMaps maps = prepareRefineMaps(nullptr, picture.record());
    const auto spot = [](int level) {
      return drawPlane<u8>({10, 60}, [=](int x, int y) {
        return std::abs(x - 3) <= 1 && std::abs(y - 5) <= 1 ? level : 100;
      });
    };
    EXPECT_TRUE(samePlanes(maps.luma, spot(100)));
    EXPECT_TRUE(samePlanes(maps.lowest, spot(lowest)));
    EXPECT_TRUE(samePlanes(maps.highest, spot(highest)));
  }
}

TEST(MaskRefiner, WeightsShrinkNearWhiteAndBlackAndFollowTheEdgeMask) {
  const auto twice = [](std::vector<u8> row) { return planeFromRows<u8>({row, row}); };
  const RefineMaps maps{.luma = flatPlane<u8>({6, 2}, 0),
                        .lowest = twice({100, 100, 100, 10, 0, 10}),
                        .highest = twice({100, 240, 255, 100, 100, 245})};
  const auto edgeMask = planeFromRows<u8>({{255, 255, 255}, {0, 0, 0}, {128, 255, 64}});

  RefinerSettings settings{.gain = 30, .threshold = 100};
  // Full weight is 5 * 30 = 150. The second map row reads the third mask row and not the zeros:
  // 150 * 128 / 255 = 75.
  EXPECT_TRUE(samePlanes(buildWeightMask(nullptr, maps, edgeMask, settings),
                         planeFromRows<u8>({{150, 50, 0, 55, 0, 30}, {75, 25, 0, 55, 0, 7}})));
  // The floors count five to the unit, as the gain does: 8 lifts 0 and 30 to 40 and leaves 50,
  // while 40 exceeds the gain and so gives the full 150.
  settings.brightFloor = 8;
  settings.darkFloor = 40;
  EXPECT_TRUE(samePlanes(buildWeightMask(nullptr, maps, edgeMask, settings).view().rows({0, 1}),
                         planeFromRows<u8>({{150, 50, 40, 150, 150, 40}})));
}

TEST(MaskRefiner, WeightLinesFallIntoAHighlight) {
  constexpr Size kSize{120, 104};
  const auto step = [=](int left, int right) {
    return drawPlane<u8>(kSize, [=](int x, int) { return x < 90 ? left : right; });
  };
  const WeightLines lines = fitWeightLines(nullptr, step(80, 250).view(), step(150, 0).view());
  const auto weightAt = [&](int x, int luma) {
    return (lines.slope.at(x, 50) * luma + lines.offset.at(x, 50)) / 1024.0;
  };
  EXPECT_NEAR(weightAt(89, 80), 150, 1);
  EXPECT_NEAR(weightAt(90, 250), 0, 3);
  // The lines have one column more than the picture, which repeats the last.
  EXPECT_EQ(weightAt(kSize.width, 250), weightAt(kSize.width - 1, 250));
}

}  // namespace
}  // namespace lowlux::test
