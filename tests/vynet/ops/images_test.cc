/*
 * Checks the layers that resample pictures and those that turn YUV images into RGB. Most cases are
 * LayerCase rows with results worked out by hand, and rows with an error code record which types
 * and sizes are refused. Three tests go below that table: one puts a resize table from the model
 * into the layer's environment, one calls the upsampling routines directly, and one changes the
 * input layout of a bound net before running it.
 */
#include "vynet/bound_net.h"
#include "vynet/layer_case.h"
#include "vynet/ops/resample/upsample.h"

namespace lowlux::vynet {
namespace {

using enum OpType;

LayerSetup nearest(NearestMode mode, int height, int width) {
  return {kResizeNearestNeighbor, ResizeNearestParams{.mode = mode, .size = {height, width}}};
}

// Byte pictures with three equal planes, because the rotating layer refuses a single one.
Values threeTimes(int height, int width, const Floats& plane) {
  Values planes = {{1, 3, height, width}, {}, asBytes()};
  for (int c = 0; c < 3; ++c) planes.values.insert(planes.values.end(), plane.begin(), plane.end());
  return planes;
}

TEST(Resampling, GivesTheseValues) {
  // Two rows of five, 0 to 4 and 5 to 9, make a step of 5 / 2 = 2.5 when the width shrinks to 2.
  // Truncation therefore picks column 2 and rounding column 3.
  const Values square = {{1, 1, 2, 2}, {0, 8, 16, 40}}, rows = {{1, 1, 2, 5}, counting(10)};
  const Values byteRows = {{2, 1, 1, 5}, counting(10), asBytes()};
  // A value is 10 + 10 * column + 30 * row, so a sampled point can be read back from its result.
  const Values picture = threeTimes(3, 3, {10, 20, 30, 40, 50, 60, 70, 80, 90});
  // The 0.5 for upsampling scales float values, not the size, and leaves bytes alone. Bilinear
  // columns lie at 0, 0.5, 1 and 1.5, the last held at the edge; half pixels move them to -0.25,
  // 0.25, 0.75 and 1.25, which gives 0, 2, 6, 8. Unturned, the last row and column come out as 0.
  // When turned, anchor (1, 0) lands on centre (1, 1) with value 50, and one output step moves
  // half a pixel: left adds half a row, 15, and down half a column, 5.
  const LayerCase cases[] = {
      {"twice",
       {kUpSample, UpSampleParams{0.5f}},
       {{{1, 2, 1, 1}, {2, 6}}},
       {{1, 2, 2, 2}, {1, 1, 1, 1, 3, 3, 3, 3}}},
      {"thrice",
       {kUpSample, UpSampleParams{1, 3}},
       {{{1, 1, 2, 1}, {1, 2}}},
       {{1, 1, 6, 3}, {1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 2, 2, 2, 2, 2}}},
      {"bytes twice",
       {kUpSample, UpSampleParams{0.5f}},
       {{{1, 1, 1, 2}, {2, 6}, asBytes()}},
       {{1, 1, 2, 4}, {2, 2, 6, 6, 2, 2, 6, 6}, asBytes()}},

      {"bilinear",
       {kResizeBilinear, ResizeBilinearParams{.size = {2, 4}}},
       {square},
       {{1, 1, 2, 4}, {0, 4, 8, 8, 16, 28, 40, 40}}},
      {"half pixels",
       {kResizeBilinear, ResizeBilinearParams{.halfPixel = 1, .size = {2, 4}}},
       {square},
       {{1, 1, 2, 4}, {0, 2, 6, 8, 16, 22, 34, 40}}},
      {"corners",
       {kResizeBilinear, ResizeBilinearParams{.alignCorners = 1, .size = {3, 3}}},
       {square},
       {{1, 1, 3, 3}, {0, 4, 8, 8, 16, 24, 16, 28, 40}}},
      {"bilinear bytes round down",
       {kResizeBilinear, ResizeBilinearParams{1, 0, {1, 5}, 8}},
       {{{1, 1, 1, 2}, {9, 0}, asBytes()}},
       {{1, 1, 1, 5}, {9, 6, 4, 2, 0}, asBytes()}},
      {"one row of floats",
       {kResizeBilinear, ResizeBilinearParams{.size = {1, 4}}},
       {square},
       {},
       kErrArgument},

      {"truncated", nearest(kNearestTruncate, 2, 2), {rows}, {square.dims, {0, 2, 5, 7}}},
      {"rounded", nearest(kNearestRound, 2, 2), {rows}, {square.dims, {0, 3, 5, 8}}},
      {"nearest corners",
       nearest(kNearestAlignCorners, 1, 2),
       {byteRows},
       {{2, 1, 1, 2}, {0, 4, 5, 9}, asBytes()}},
      {"one nearest row", nearest(kNearestTruncate, 1, 2), {rows}, {}, kErrArgument},

      {"unturned",
       {kCropRotateResize, CropRotateResizeParams{.crop = {3, 3}, .zoom = 1, .size = {3, 3}}},
       {picture},
       threeTimes(3, 3, {10, 20, 0, 40, 50, 0, 0, 0, 0})},
      {"turned and enlarged",
       {kCropRotateResize, CropRotateResizeParams{.crop = {2, 2},
                                                  .degrees = 90,
                                                  .centre = {1, 1},
                                                  .anchor = {1, 0},
                                                  .zoom = 0.5f,
                                                  .size = {2, 2}}},
       {picture},
       threeTimes(2, 2, {65, 50, 70, 55})},
      {"one plane to turn",
       {kCropRotateResize, CropRotateResizeParams{.size = {2, 2}}},
       {byteRows},
       byteRows,
       kErrArgument},
      {"floats to turn",
       {kCropRotateResize, CropRotateResizeParams{.size = {2, 2}}},
       {square},
       {},
       kErrUnsupported},
  };
  for (const LayerCase& test : cases) expectLayer(test);
}

TEST(Resampling, AModelMayBringItsOwnTable) {
  for (const i32 last : {1, 2}) {
    // Three entries for each output column and then for the row: two source positions and the
    // weight of the second in sixteenths. The second column is 100 + 100 * 4 / 16 = 125.
    const Blob table(std::vector<i32>{1, last, 0, 0, 1, 4, /* the row: */ 0, 0, 0});
    BoundNet net(oneLayer(kResizeBilinear, {{{1, 1, 1, 2}, kBytes}},
                          ResizeBilinearParams{0, 0, {1, 2}, 4}, {table}));
    (&net.layer().opEnv<Offset>())[1] = net.layer().blob(0).location;
    // Position 2 lies outside a row of two pixels. It is refused although its weight is 0, and the
    // output stays zero.
    ASSERT_EQ(net.forward({{100, 200}}), last == 1 ? kOk : kErrArgument);
    EXPECT_EQ(net.output(), (last == 1 ? Floats{200, 125} : Floats{0, 0}));
  }
}

TEST(Resampling, UpSamplingChecksSizesAndScales) {
  // Two channels take two scales: 1 * 3 and 2 * 5, each written twice. Three scales for two
  // channels are refused.
  const float values[] = {1, 2}, scales[] = {3, 5, 7};
  Floats out(4);
  const nn::Tensor<const float> src(values, {2, 1, 1});
  const nn::Tensor<float> wide(out.data(), {2, 1, 2});
  EXPECT_EQ(mf_Vyn_UpSample_C_FL(src, {2, 1}, {scales, 2}, wide), kOk);
  EXPECT_EQ(mf_Vyn_UpSample_C_FL(src, {2, 1}, scales, wide), kErrArgument);
  EXPECT_EQ(mf_Vyn_UpSample_C_FL(src, {1, 2}, {scales, 1}, wide), kErrArgument);
  // Doubling both ways needs two output rows, and this tensor has one. The last check shows that
  // no refused call wrote anything.
  EXPECT_EQ(mf_Vyn_UpSample2x2_Neon_FL(src, {2, 2}, {scales, 1}, wide), kErrBuffer);
  EXPECT_EQ(out, (Floats{3, 3, 10, 10}));
}

// Each of the values so many times.
Floats runsOf(int length, const Floats& values) {
  Floats runs;
  for (const float value : values) runs.insert(runs.end(), length, value);
  return runs;
}

TEST(YuvToRgb, ConvertsEveryPixel) {
  // Luma is 100 everywhere, followed by the chroma in the order of the layout. One pair is enough
  // for side 3 too, since the odd last row and column share it.
  const auto image = [](Layout layout, int side, const Floats& chroma) {
    Values yuv = {{1, 2, side, side}, Floats(side * side, 100), {VYN_DATATYPE_U8, 1, 0, layout}};
    yuv.values.insert(yuv.values.end(), chroma.begin(), chroma.end());
    return yuv;
  };
  // V is 50 and U is 200, so red is 100 + 1.402 * (50 - 128) = -9.356 and blue 100 + 1.772 * 72 =
  // 227.584. Floats keep the negative value, bytes stop at 0.
  const Values nv21 = image(VYN_LAYOUT_NV21, 2, {50, 200});
  const Values rgb = {{1, 3, 2, 2}, runsOf(4, {0, 131, 228}), asBytes()};
  const LayerCase cases[] = {
      {"NV21", {kNV21ToRGB}, {nv21}, rgb},
      {"to floats", {kNV21ToRGB}, {nv21}, {rgb.dims, runsOf(4, {-9.356f, 130.925f, 227.584f})}},
      {"odd NV12 to BGR",
       {kNV21ToRGB, YuvToRgbParams{VYN_COLORORDER_BGR}},
       {image(VYN_LAYOUT_NV12, 3, {200, 50})},
       {{1, 3, 3, 3}, runsOf(9, {228, 131, 0}), asBytes()}},
      {"YV12", {kYV12ToRGB}, {image(VYN_LAYOUT_YV12, 2, {50, 200})}, rgb},
      {"I420", {kYV12ToRGB}, {image(VYN_LAYOUT_I420, 2, {})}, rgb, kErrUnsupported},
      {"YV12 to floats", {kYV12ToRGB}, {image(VYN_LAYOUT_YV12, 2, {})}, {}, kErrUnsupported},
      {"no such order", {kNV21ToRGB, YuvToRgbParams{ColorOrder{2}}}, {nv21}, rgb, kErrUnsupported},
  };
  for (const LayerCase& test : cases) expectLayer(test, 1e-3f);
}

TEST(YuvToRgb, FindsTheChromaBelowTheLumaOfASingleChannel) {
  // The height of 3 counts two rows of luma and one of chroma.
  BoundNet net(
      oneLayer(kNV21ToRGB, {{{1, 1, 3, 4}, {.type = VYN_DATATYPE_U8, .layout = VYN_LAYOUT_NV21}}}));
  mf_Vyn_SetInputLayout(net.net(), 0, VYN_LAYOUT_NCHW);
  const Floats rgb = net.run({{1, 2, 3, 4, 5, 6, 7, 250, 128, 128, 138, 128}});
  // Only red of the two real rows is compared. The second pair has V = 138, which adds 14: 3
  // becomes 17, and 250 + 14 stops at 255.
  EXPECT_EQ(Floats(rgb.begin(), rgb.begin() + 8), (Floats{1, 2, 17, 18, 5, 6, 21, 255}));
}

}  // namespace
}  // namespace lowlux::vynet
