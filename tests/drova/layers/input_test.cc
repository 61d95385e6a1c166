/*
 * Runs the input layer on bytes and floats small enough to check by hand and compares the planes
 * it writes. One helper wraps a shared byte array as two pixels; the tests vary the pixel code,
 * mean, scale and output size. Tables of cases go to expectResults and expectRefusals, which try
 * both variants; where these part ways, run is called directly.
 */
#include "drova/layers/layer_case.h"

namespace lowlux::drova::layer_test {
namespace {

constexpr u8 kBytes[] = {10, 20, 255, 40, 50, 60, 70, 80};
constexpr float kFloats[] = {0.5, -1, 2, 3};

// Of two pixels in a row.
Layer input(u32 code, int channels, MeanAndNorm meanAndNorm = {}) {
  // Two bytes for each channel belong to the image: four channels use all eight, one channel only
  // the first two.
  return {DROVA_LAYER_INPIMG,
          PST_DROVAINPIMGPARAM{code, meanAndNorm, {DROVA_DATA_U8, {channels, 1, 2}, kBytes}},
          {}};
}

Map planes(Values values) { return {{int(values.size()) / 2, 1, 2}, values}; }

TEST(InputLayer, TurnsEveryPixelCodeIntoPlanes) {
  // Expected values go plane by plane: pixels (10, 20, 255) and (40, 50, 60) give 10 40, then 20
  // 50, then 255 60. Code 3 is answered with kOk and an untouched output.
  const struct {
    u32 code;
    int channels;
    Values expected;
  } kCodes[] = {
      {1, 3, {10, 40, 20, 50, 255, 60}},
      {2, 3, {10, 40, 20, 50, 255, 60}},
      {4, 1, {10, 20}},
      {8, 4, {10, 50, 20, 60, 255, 70, 40, 80}},
      {16, 3, {10, 20, 255, 40, 50, 60}},
      {0x10002, 3, {255, 60, 20, 50, 10, 40}},
      {0x10004, 1, {10, 20, 10, 20, 10, 20}},
      {0x10008, 4, {10, 50, 20, 60, 255, 70}},
      {0x20001, 3, {255, 60, 20, 50, 10, 40}},
      {0x20004, 1, {10, 20, 10, 20, 10, 20}},
      {0x20008, 4, {255, 70, 20, 60, 10, 50}},
      {0x40001, 3, {43, 48}},
      {0x40002, 3, {89, 51}},
      {0x40008, 4, {43, 58}},
      {3, 3, {kUnwritten, kUnwritten}},
  };
  for (const auto& [code, channels, expected] : kCodes) {
    expectResults({{std::to_string(code), input(code, channels), {planes(expected)}}});
  }
  const PST_DROVAINPIMGPARAM floats{.image = {DROVA_DATA_F32, {2, 1, 2}, kFloats}};
  expectResults({{"floats", {DROVA_LAYER_INPIMG, floats, {}}, {planes({0.5, -1, 2, 3})}}});
}

TEST(InputLayer, SubtractsTheMeanAndThenScales) {
  const auto layer = [](u32 meanFlag, u32 normFlag) {
    return input(16, 2, {kPerChannel, meanFlag, normFlag, {10, 128}, {2, 0.5}});
  };
  // Mean flag 2 leaves the mean out. With both steps 255 gives (255 - 128) * 0.5 = 63.5; scaling
  // first would give -0.5.
  expectResults({{"mean", layer(1, 0), {planes({0, 10, 127, -88})}},
                 {"scale", layer(2, 1), {planes({20, 40, 127.5, 20})}},
                 {"both", layer(1, 1), {planes({0, 20, 63.5, -44})}}});
}

// The first row and column extrapolate, as far as bytes go; the last ones repeat the edge.
TEST(InputLayer, ResizesInterleavedPixels) {
  const auto resizing = [](u32 code, nn::Shape shape, const u8* pixels) {
    return Layer{
        DROVA_LAYER_INPIMG, PST_DROVAINPIMGPARAM{code, {}, {DROVA_DATA_U8, shape, pixels}}, {}};
  };
  constexpr u8 kGrey[] = {40, 80, 120, 160};
  constexpr u8 kColour[] = {0, 255, 100, 200, 55, 100, 0, 255, 100, 200, 55, 100};
  // The first grey column samples at 0.5 / 2 - 0.5 = -0.25: 40 - 10 across, then 20 less for the
  // row, so 10. In colour the same step reaches -50 and 305, clamped to 0 and 255.
  expectResults({
      {"grey",
       resizing(4, {1, 2, 2}, kGrey),
       {{{1, 4, 4}, {10, 30, 50, 60, 50, 70, 90, 100, 90, 110, 130, 140, 110, 130, 150, 160}}}},
      {"colour",
       resizing(1, {3, 2, 2}, kColour),
       {{{3, 1, 4}, {0, 50, 150, 200, 255, 205, 105, 55, 100, 100, 100, 100}}}},
  });
  expectRefusals({{"two bytes for a pixel", resizing(4, {2, 2, 2}, kColour), {{{1, 4, 4}}}, 612}});
}

TEST(InputLayer, Refusals) {
  expectRefusals({
      {"too many planes", input(1, 3), {{{1, 1, 2}}}, 580},
      {"too few bytes for a pixel", input(1, 1), {{{3, 1, 2}}}, 580},
      {"too few planes", input(16, 1), {{{2, 1, 2}}}, 580},
      {"planes of another size", input(16, 1), {{{1, 2, 2}}}, 36},
      {"a single row to resize", input(4, 1), {{{1, 2, 2}}}, 612},
      {"floats for bytes",
       {DROVA_LAYER_INPIMG, PST_DROVAINPIMGPARAM{4, {}, {DROVA_DATA_F32, {1, 1, 2}, kFloats}}, {}},
       {{{1, 1, 2}}},
       36},
  });
  // The C variant takes 10 from both values and leaves the 99 unused.
  const Layer perPixel = input(4, 1, {kPerPixel, 1, 0, {10, 99}});
  EXPECT_EQ(run(perPixel, {planes({0, 0})}).result, 868);
  EXPECT_EQ(run(perPixel, {planes({0, 0})}, {Variant::kC}).outputs[0], (Values{0, 10}));
}

}  // namespace
}  // namespace lowlux::drova::layer_test
