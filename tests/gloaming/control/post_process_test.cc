/*
 * Checks the finishing stages that run on one image in place, and the weight map that steers luma
 * by brightness and position. Most checks process a drawn image and compare it with a second copy
 * drawn the same way, so they rely on the drawing helpers giving equal noise on each call. Stages
 * are chosen through the parameters, and the guide mask is state that the engine holds from one
 * call to the next.
 */
#include <gtest/gtest.h>

#include "gloaming/control/context.h"
#include "gloaming/control/finish/luma_weight_map.h"
#include "gloaming/control/test_frames.h"

namespace lowlux::gloaming {
namespace {

constexpr Size kSize{160, 128};
// Noise is measured 16 pixels away from every border, so that edge handling does not count.
constexpr Rect kMiddle{16, 16, 144, 112};

// Noise in blocks of 4 x 4 pixels, which the coarse denoisers see too.
Image blotchyImage(PixelFormat format) {
  const auto blots = test::randomPlane<int>(kSize, -4, 4);
  return drawImage(kSize, format, [&](int plane, int x, int y) {
    // Chroma keeps the channel bit of x and uses two rows, so one blot covers 2x2 pairs, the same
    // 4x4 pixels as in luma. Bytes 6 and 7 of a row take the values of columns 4 and 5.
    return (128 + blots.at((x & ~3) + (x & plane), y & (plane ? ~1 : ~3))) << 2 * isP010(format);
  });
}

// The first three equal the sign of the change in noise, so that they compare directly with it;
// kRefused is no sign and is handled apart.
enum Effect { kLess = -1, kSame, kMore, kRefused };

TEST(GloamingPostProcess, EveryModeWorksOnItsOwnPlane) {
  using P = GloamingParams;
  const struct Stage {
    int P::*mode;
    int P::*strength;
    int plane;
  } kLuma{&P::lumaDenoiseMode, &P::lumaDenoiseStrength, 0},
      kChroma{&P::chromaDenoiseMode, &P::chromaDenoiseStrength, 1},
      kLast{&P::lumaPostDenoiseMode, &P::lumaPostDenoiseStrength, 0};
  const struct {
    const Stage& stage;
    int mode;
    Effect in8Bits, in10Bits;
  } cases[] = {{kLuma, 0, kLess, kLess},   {kLuma, 1, kLess, kLess},   {kLuma, 2, kLess, kRefused},
               {kChroma, 0, kLess, kLess}, {kChroma, 1, kLess, kLess}, {kChroma, 2, kLess, kLess},
               {kLast, 0, kMore, kMore},   {kLast, 1, kMore, kMore},   {kLast, 2, kMore, kMore},
               {kLast, 3, kMore, kSame},   {kLast, 4, kMore, kSame}};
  const GloamingHandle engine = makeEngine();
  for (const PixelFormat format : {kNv21, kP010Lsb}) {
    const Image before = blotchyImage(format);
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << " of " << format);
      GloamingParams params;
      // Only the stage under test gets a strength. The others keep their defaults, and the plane
      // that the stage does not own must come out with the same noise.
      params.*c.stage.mode = c.mode;
      params.*c.stage.strength = 19;
      const Image image = blotchyImage(format);
      const Effect effect = isP010(format) ? c.in10Bits : c.in8Bits;
      EXPECT_EQ(GloamingPostProcess(*engine, params, image.record),
                effect == kRefused ? kUnsupported : kOk);
      for (const int plane : {0, 1}) {
        const double change =
            noiseOf(image.record, plane, kMiddle) - noiseOf(before.record, plane, kMiddle);
        // A refused mode must leave both planes as they were, and modes 3 and 4 of the last stage
        // succeed in 10 bits without any effect.
        EXPECT_EQ((change > 0) - (change < 0),
                  plane == c.stage.plane && effect != kRefused ? effect : kSame);
      }
    }
  }
}

// Ten-bit images are accepted but come back unchanged, which the comparison with a freshly drawn
// copy shows. Three separate planes are unsupported, and an odd width is an invalid argument.
TEST(GloamingPostProcess, TheLearnedFilterTakesOnlyBytes) {
  GloamingParams params;
  GloamingSetLearnedFilterSet(params, 1);
  for (const PixelFormat format : {kNv12, kP010Msb}) {
    const Image image = noisyImage(kSize, format, 6);
    ASSERT_EQ(GloamingPostProcess(*makeEngine(), params, image.record), kOk);
    EXPECT_EQ(bool(sameImages(image.record, noisyImage(kSize, format, 6).record)), isP010(format));
  }
  EXPECT_EQ(GloamingPostProcess(*makeEngine(), params, flatImage(kSize, kI420, 0).record),
            kUnsupported);
  const Image image = flatImage(kSize, kNv12, 0);
  EXPECT_EQ(GloamingPostProcess(*makeEngine(), params, withSize(image.record, {159, 128})),
            kInvalidArgument);
}

TEST(GloamingPostProcess, AStrengthWrittenBeyondTheTablesCountsAsTheirLast) {
  const Image images[] = {blotchyImage(kNv21), blotchyImage(kNv21)};
  for (const int i : {0, 1}) {
    GloamingParams params;
    params.chromaDenoiseMode = 0;
    // Strength 20 is the last entry, so 999 must give the same image, not read past the tables.
    params.lumaDenoiseStrength = params.chromaDenoiseStrength = i ? 999 : 20;
    ASSERT_EQ(GloamingPostProcess(*makeEngine(), params, images[i].record), kOk);
  }
  EXPECT_TRUE(sameImages(images[1].record, images[0].record));
}

TEST(GloamingPostProcess, TheGuideMaskKeepsLumaOnce) {
  const GloamingHandle engine = makeEngine();
  // The mask is at quarter size, so its 20 columns protect pixels 0 to 79.
  engine->guideMask =
      test::drawPlane<u8>(quarterOf(kSize), [](int x, int) { return x < 20 ? 255 : 0; });
  GloamingParams params;
  params.lumaDenoiseStrength = 20;
  params.guideBlendStrength = 10;
  const Image before = blotchyImage(kNv12), image = blotchyImage(kNv12);
  const auto isKept = [&](const Rect& rect) {
    return bool(
        test::samePlanes(lumaOf(image.record).crop(rect), lumaOf(before.record).crop(rect)));
  };
  // The first call uses up the mask, so the second call on the same image changes the left half as
  // well.
  for (const bool hasGuide : {true, false}) {
    ASSERT_EQ(GloamingPostProcess(*engine, params, image.record), kOk);
    EXPECT_EQ(isKept({0, 0, 80, 128}), hasGuide);
    EXPECT_FALSE(isKept({80, 0, 160, 128}));
  }
}

// The plain weight is 64. With a boost of 4 it reaches 128 for luma up to 66 and falls to 64 at
// 150; 108 lies half way and gives 96. The ramp grows with the columns plus rows from cell (2, 1):
// a ramp of 3 adds 16 for each, so the corner, three away, gets 64 + 48 = 112.
TEST(LumaWeightMap, RisesTowardsTheCornersAndInTheDark) {
  const Image image = drawImage({20, 8}, kNv12, [](int, int x, int) {
    return std::array{40, 66, 108, 150, 151}[x / 4];
  });
  GloamingParams boosted, ramped;
  boosted.darkRegionBoost = 4;
  ramped.cornerWeightRamp = 3;
  EXPECT_TRUE(
      test::samePlanes(makeLumaWeightMap(nullptr, boosted, image.record),
                       test::planeFromRows<u8>({{128, 128, 96, 64, 64}, {128, 128, 96, 64, 64}})));
  EXPECT_TRUE(
      test::samePlanes(makeLumaWeightMap(nullptr, ramped, image.record),
                       test::planeFromRows<u8>({{112, 96, 80, 96, 112}, {96, 80, 64, 80, 96}})));
  ramped.cornerWeightRamp = 12;  // 256 in the corner
  // The weight has to stop at 255, because 256 stored in a byte would wrap to 0.
  EXPECT_EQ(makeLumaWeightMap(nullptr, ramped, image.record).at(0, 0), 255);
}

}  // namespace
}  // namespace lowlux::gloaming
