/*
 * Exercises the steps around a network: choosing its inputs by the id of the model, cutting,
 * resizing and turning the picture, cleaning the mask and refining it with a second net. Contexts
 * are filled by hand with small sizes and distinct plane values, so an output value tells which
 * planes were fed. Pictures have flat coloured quarters, and cornersOf reduces a prepared input to
 * four letters. The TwoStages fixture joins two tiny nets whose answers follow blue and green,
 * which makes the share of each net visible in the output.
 */
#include <gmock/gmock.h>

#include "drova/mask/image_helpers.h"
#include "drova/mask/prepare_input.h"
#include "drova/mask/two_stage.h"
#include "net_builder.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::drova {
namespace {

using Context = std::unique_ptr<NnModelContext>;
using Map = NetBuilder::Map;
using test::drawPlane;
using test::flatPlane;
using test::planeFromRows;
using test::samePlanes;

// A context as small as a test likes; the id only chooses the kind.
NnModelContext contextOf(int id, Size size, MemoryManager* memory = nullptr) {
  NnModelContext context;
  context.memory = memory;
  context.id = id;
  context.config = {size, 2};
  context.inputNames = {"first", "second", "third"};
  context.outputName = "out";
  // The planes hold 1, 2 and 3, so that a sum in the output names the ones that reached the net.
  context.prior = flatPlane<u8>(size, 1, 0);
  context.work = flatPlane<u8>(size, 2, 0);
  context.mask = flatPlane<u8>(size, 3, 0);
  return context;
}

TEST(NnModel, IsCreatedWithTheSizeOfItsIdOrNotAtAll) {
  const NnModelInit nothing = [](NnModelContext&) { return kOk; };
  Context context;
  EXPECT_EQ(NnModelCreate(nullptr, 0, nothing, context), kInvalidArgument);
  EXPECT_EQ(NnModelCreate(nullptr, 2003, nothing, context), kInvalidArgument);
  EXPECT_EQ(NnModelCreate(nullptr, 1002, NnModelInitPremask, context), kInvalidArgument);
  EXPECT_FALSE(context);

  test::TestMemory memory;
  ASSERT_EQ(NnModelCreate(&memory, 1006, nothing, context), kOk);
  // The refusal has to leave the earlier context usable, as the next line reads its prior.
  EXPECT_EQ(NnModelCreate(&memory, kPremaskModel, nothing, context), kInvalidArgument);
  EXPECT_TRUE(samePlanes(context->prior, flatPlane<u8>({240, 320}, 0)));
  // The context was declared before the memory and would outlive it, so it is released while the
  // memory still exists.
  NnModelRelease(context);
}

// Class 0 is the first byte of the pixel; class 1 adds the further planes, the second tenfold.
SuperNet mixingNet(Size size, int planes, u32 pixelFormat) {
  NetBuilder builder;
  std::vector<PST_DROVAINPIMGINF> inputs = {{"first", pixelFormat}};
  Map all = builder.input("first", {3, size.height, size.width});
  for (int i = 0; i < planes; ++i) {
    inputs.push_back({i == 0 ? "second" : "third", kPixelGrey});
    all = builder.concat(
        all, builder.input(std::string(inputs.back().name), {1, size.height, size.width}));
  }
  // The weights of class 0 come first, then as many for class 1. With two further planes there are
  // five channels, so place 5 + 3 = 8 gets 1 and place 9 gets 10.
  Floats weights(2 * all.iImgChnl);
  weights[0] = 1;
  for (int i = 0; i < planes; ++i) weights[all.iImgChnl + 3 + i] = i == 0 ? 1 : 10;
  builder.output("out", builder.convolution(all, 1, weights, {0, 0}));
  return builder.build(inputs);
}

TEST(NnModel, FeedsItsNetAsItsKindAsks) {
  // The output has both pixels of class 0 and then both of class 1. For 1001 the 21 is 1 + 10 * 2,
  // so the net got the prior and the work plane; for 1005 the 32 is 2 + 10 * 3, the work plane and
  // the mask. Where the prior is renewed, the first pixel gets 127, as class 1 is not below class
  // 0 there, and the second gets 0, as 51 is above class 1. The kinds 4 and 10 leave the output
  // alone, and 25 swaps its halves.
  const struct {
    int id;
    int planes;
    bool needsFace;
    Floats output;  // 5 6 7 8 before
    std::vector<u8> prior = {1, 1};
  } cases[] = {
      {1000, 0, false, {1, 51, 0, 0}},
      {1007, 0, false, {1 / 255.f, 0.2f, 0, 0}},
      {1004, 1, true, {1, 51, 2, 2}},
      {kPremaskModel, 1, false, {1, 51, 1, 1}, {127, 0}},
      {1001, 2, true, {1, 51, 21, 21}, {127, 0}},
      {1005, 2, true, {1, 51, 32, 32}, {127, 0}},
      {4, 0, false, {5, 6, 7, 8}},
      {10, 0, true, {5, 6, 7, 8}},
      {25, 0, false, {7, 8, 5, 6}},
  };
  constexpr u8 kPicture[] = {1, 9, 9, 51, 9, 9};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.id);
    NnModelContext context = contextOf(c.id, {2, 1});
    // A model that takes floats gets the picture divided by 255, so 51 arrives as 0.2, and its
    // input is declared with another pixel format.
    const bool takesFloats = NnModelGetKind(c.id) == kFloatImage;
    context.net = mixingNet({2, 1}, c.planes, takesFloats ? DROVA_PIXEL_R_G_B : kPixelBgr);
    Floats output = {5, 6, 7, 8};
    if (c.needsFace) {
      // Kinds that need a face refuse to run until one is present; the same context has to work
      // once it has one.
      EXPECT_EQ(NnModelRun(context, kPicture, output.data()), kInvalidArgument);
      context.faces = {{0, 0, 1, 1}};
    }
    EXPECT_EQ(NnModelRun(context, kPicture, output.data()), kOk);
    EXPECT_EQ(output, c.output);
    EXPECT_TRUE(samePlanes(context.prior, planeFromRows<u8>({c.prior})));
  }
  NnModelContext withoutKind = contextOf(500, {2, 1});
  EXPECT_EQ(NnModelRun(withoutKind, kPicture, Floats(4).data()), kInvalidArgument);
}

Image newImage(Size size, PixelFormat format) {
  if (format != kBgr24) return *wicken::imageCreate(nullptr, size, format);
  // Built by hand, with three bytes for each pixel and no gaps between the rows. The record points
  // into the pixels of the same image.
  Image image{.pixels = Buffer<u8>(nullptr, kColours * size.area())};
  image.record = {format, size.width, size.height, {image.pixels.data()}, {kColours * size.width}};
  return image;
}

// 48 x 32 pixels: black, with a red quarter at the top right and a blue one below it.
Image quarters(PixelFormat format) {
  constexpr u8 kBgr[][3] = {{0, 0, 0}, {0, 0, 254}, {254, 0, 0}};
  constexpr u8 kYuv[][3] = {{0, 128, 128}, {76, 85, 255}, {29, 255, 107}};
  Image image = newImage({48, 32}, format);
  const Plane<u8> first = lumaOf(image.record);
  for (int y = 0; y < 32; ++y) {
    for (int x = 0; x < 48; ++x) {
      // The borders at 24 and 16 are even, so no chroma pair covers two colours. The four pixels
      // that share a pair all write the same values to it.
      const int colour = x < 24 ? 0 : y < 16 ? 1 : 2;
      if (format == kBgr24) {
        std::ranges::copy(kBgr[colour], &first.at(3 * x, y));
        continue;
      }
      first.at(x, y) = kYuv[colour][0];
      chromaOf(image.record).at((x & ~1) + uOffset(format), y / 2) = kYuv[colour][1];
      chromaOf(image.record).at((x & ~1) + vOffset(format), y / 2) = kYuv[colour][2];
    }
  }
  return image;
}

// The colours at the corners, row by row.
std::string cornersOf(ConstPlane<u8> picture) {
  std::string letters;
  for (const int y : {0, picture.height - 1}) {
    for (const int x : {0, picture.width - kColours}) {
      // The bytes of a pixel are blue, green, red. The limit of 240 leaves room for rounding
      // around 254, while a mixture with black counts as '.'.
      letters += picture.at(x, y) > 240 ? 'B' : picture.at(x + 2, y) > 240 ? 'R' : '.';
    }
  }
  return letters;
}

TEST(NnModel, CutsResizesAndTurnsItsInput) {
  // The corners are top left, top right, bottom left, bottom right, and the angles turn clockwise:
  // ".R.B" turned by 90 has the old bottom left and top left on top, hence "..BR". Boxes are
  // clipped to the picture first, so one that starts at 27 and runs over the edges sees red above
  // blue. A box with its right before its left, or one entirely outside, is refused.
  const struct {
    std::optional<Rect> box;
    int angle;
    std::string corners;  // none when it is refused
  } cases[] = {
      {{}, 0, ".R.B"},
      {{}, 90, "..BR"},
      {{}, 180, "B.R."},
      {{}, 270, "RB.."},
      {{}, 360, ".R.B"},
      {Rect{27, -5, 99, 99}, 0, "RRBB"},
      {Rect{-9, 19, 40, 30}, 0, ".B.B"},
      {Rect{30, 10, 20, 20}, 0, ""},
      {Rect{48, 0, 60, 20}, 0, ""},
  };
  constexpr int kByArea = 18;
  for (const PixelFormat format : {kNv21, kNv12, kBgr24}) {
    const Image source = quarters(format);
    for (const int id : {kPremaskModel, kByArea}) {
      for (const auto& [box, angle, corners] : cases) {
        SCOPED_TRACE(testing::Message() << format << " " << id << " " << corners);
        const OwnedPlane<u8> input = newPicture(nullptr, {12, 8});
        const Result result =
            NnModelPrepareInput(source.record, box, angle, contextOf(id, {12, 8}), input.data);
        EXPECT_EQ(result, corners.empty() ? kInvalidArgument : kOk);
        EXPECT_EQ(result == kOk ? cornersOf(input) : "", corners);
      }
    }
  }
}

TEST(NnModel, ABoxThatIncludesItsRightAndBottomMayBeOnePixel) {
  const Image source = quarters(kBgr24);
  const Image input = newImage({4, 4}, kBgr24);
  // The pixel at 47, 15 is the last one of the red quarter, so a box that reached one row further
  // would bring in blue.
  ASSERT_EQ(NnPrepareRgb24InputArea(nullptr, source.record, input.record, Rect{47, 15, 47, 15}),
            kOk);
  EXPECT_EQ(cornersOf(lumaOf(input.record)), "RRRR");
}

TEST(NnModel, TheLastRowAndColumnOfAnOddBoxReachTheInput) {
  // In the first case right and bottom are included: of the columns 22 to 24 only the last is
  // coloured, and of the rows 14 to 16 only the last is blue, so losing either changes the
  // letters. In the other two they are excluded and one pixel is left, once at an odd row and once
  // in the corner of a frame with odd sides.
  const struct {
    PrepareYuvInput* prepare;
    Size frame;
    Rect box;
    std::string corners;
  } cases[] = {
      {NnPrepareNv21InputArea, {48, 32}, {22, 14, 24, 16}, ".R.B"},
      {NnPrepareNv21Input, {48, 32}, {24, 15, 25, 16}, "RRRR"},
      {NnPrepareNv21Input, {47, 31}, {46, 30, 47, 31}, "BBBB"},
  };
  for (const auto& [prepare, frame, box, corners] : cases) {
    const Image source = quarters(kNv21), input = newImage({6, 6}, kBgr24);
    ASSERT_EQ(prepare(nullptr, 0, withSize(source.record, frame), input.record, box), kOk);
    EXPECT_EQ(cornersOf(lumaOf(input.record)), corners);
  }
}

TEST(NnRotateInterleaved, MovesPixelsOfAnySizeWhole) {
  const OwnedPlane<u8> src = planeFromRows<u8>({{1, 2, 3, 4, 5, 6, 7, 8, 9, 10}});
  OwnedPlane<u8> turned = flatPlane<u8>({5, 2}, 0);
  // Two pixels of five bytes lie side by side; after 270 degrees the right one is on top, with its
  // bytes in their old order.
  ASSERT_EQ(NnRotateInterleaved(270, src, turned, 5), kOk);
  EXPECT_TRUE(samePlanes(turned, planeFromRows<u8>({{6, 7, 8, 9, 10}, {1, 2, 3, 4, 5}})));
}

TEST(NnResizeU8, AveragesAreasOrInterpolates) {
  using Rows = std::vector<std::vector<u8>>;
  // Shrinking averages the area covered: 0 1 0 1 gives 0.5 and rounds to 1. From three pixels to
  // two, each covers one and a half, so the first channel starts with (0 + 30 / 2) / 1.5 = 10.
  // Growing samples at -0.25, 0.25, 0.75 and 1.25: the first follows the slope down to 30, the
  // last stays at 80.
  const struct {
    Rows src;
    int channels;
    Rows expected;
  } cases[] = {
      {{{0, 1, 10, 10}, {0, 1, 10, 11}}, 1, {{1, 10}}},
      {{{0, 90, 30, 60, 90, 0}}, 2, {{10, 80, 70, 20}}},
      {{{40, 80}}, 1, {{30, 50, 70, 80}, {30, 50, 70, 80}}},
  };
  for (const auto& [src, channels, expected] : cases) {
    const OwnedPlane<u8> wanted = planeFromRows(expected);
    OwnedPlane<u8> resized = flatPlane<u8>(wanted.size(), 77);
    NnResizeU8(planeFromRows(src).view(), resized, channels);
    EXPECT_TRUE(samePlanes(resized, wanted));
  }
}

TEST(NnRemoveSmallComponents, SparesWhatIsLargeOrAtTheLeftTopOrRight) {
  OwnedPlane<u8> mask = flatPlane<u8>({10, 10}, 10);
  // A value of 11 counts as part of a component and the surrounding 10 does not. The last two
  // points touch only at a corner, yet have to count as one component, or each would be 1 % and be
  // removed.
  const Point<int> kept[] = {{0, 5}, {4, 0}, {9, 3}, {3, 3}, {4, 4}};  // the last two are 2 %
  for (const auto [x, y] : kept) mask.at(x, y) = 11;
  OwnedPlane<u8> expected = clonePlane(nullptr, mask.view());
  // A single pixel inside and one at the bottom edge are removed. They become 0, not the 10 around
  // them.
  for (const auto [x, y] : {Point<int>{6, 6}, {4, 9}}) {
    mask.at(x, y) = 11;
    expected.at(x, y) = 0;
  }
  // The result is the number of components that remain: left, top, right and the pair.
  EXPECT_EQ(NnRemoveSmallComponents(nullptr, mask), 4);
  EXPECT_TRUE(samePlanes(mask, expected));
}

// The first net is sure of what has much blue, and the second answers with the green.
class TwoStages : public testing::Test {
 protected:
  static constexpr Size kSize{64, 48};
  static constexpr int kFaceModel = 1025;

  static NnModelContext twoNets(MemoryManager* memory = nullptr) {
    NnModelContext context = contextOf(kFaceModel, kSize, memory);
    context.config.channels = 1;
    context.firstStage = {32, 24};
    context.secondStage = {60, 40};
    context.secondOutputName = "fine";
    NetBuilder first;
    // Class 0 scores 4 and class 1 eight times the blue, which runs from 0 to 1. Full blue gives a
    // lead of 4, a probability of 0.982 and about 250 of 255; no blue gives 0.018 and about 4.
    first.output(
        "out", first.convolution(first.input("first", {3, 24, 32}), 1, {0, 0, 0, 8, 0, 0}, {4, 0}));
    context.net = first.build({{"first"}});
    NetBuilder second;
    // Declared because the context names a third input, but no layer reads it; the answer is the
    // green alone.
    second.input("third", {1, 40, 60});
    second.output("fine",
                  second.convolution(second.input("second", {3, 40, 60}), 1, {0, 1, 0}, {0}));
    context.secondNet = second.build({{"second"}, {"third"}});
    return context;
  }

  // A blue subject, and a speck to the left of it.
  static OwnedPlane<u8> picture(u8 green, u8 blue = 255) {
    // Each pixel has the same green, so a value from the second net can be recognised wherever it
    // appears.
    OwnedPlane<u8> pixels = drawPlane<u8>(
        {kColours * kSize.width, kSize.height},
        [&](int x, int) { return x % kColours == 1 ? green : 0; }, 0);
    for (const Rect& rect : {Rect{24, 12, 44, 40}, Rect{10, 14, 12, 16}}) {
      for (int y = rect.top; y < rect.bottom; ++y) {
        for (int x = rect.left; x < rect.right; ++x) pixels.at(kColours * x, y) = blue;
      }
    }
    return pixels;
  }

  float at(int x, int y) const { return 255 * output_.at(x, y); }

  OwnedPlane<float> output_ = flatPlane<float>(kSize, 77, 0);
};

TEST_F(TwoStages, TheSecondNetSettlesTheBandAroundTheSubject) {
  NnModelContext context = twoNets();
  ASSERT_EQ(NnModelForwardTwoStage(context, picture(60).view(), output_), kOk);
  // The middle of the subject is settled as 255. One pixel left of its edge and at the speck the
  // second net's green of 60 shows, and further away the result is 0.
  EXPECT_NEAR(at(34, 26), 255, 1);
  EXPECT_NEAR(at(23, 26), 60, 1);
  EXPECT_NEAR(at(10, 14), 60, 1);
  EXPECT_EQ(at(12, 34), 0);
  EXPECT_EQ(at(60, 26), 0);

  // Without any blue there is no subject, and the output has to be cleared completely, without the
  // green and without the 77 from the start.
  ASSERT_EQ(NnModelForwardTwoStage(context, picture(60, 0).view(), output_), kOk);
  EXPECT_TRUE(samePlanes(output_, flatPlane<float>(kSize, 0)));
}

TEST_F(TwoStages, OnlyTheHeadOfTheLargestFaceIsRefined) {
  NnModelContext context = twoNets();
  // No face is set yet, so only the first net answers.
  ASSERT_EQ(NnModelRun(context, picture(100).data, output_.data), kOk);
  EXPECT_NEAR(at(0, 0), 4, 0.01);  // the first net's answer for the background
  EXPECT_NEAR(at(34, 20), 250, 0.01);

  // The areas are 16, 140 and 140. The box expected below surrounds the second face, so among
  // equals the earlier one is taken.
  context.faces = {{50, 2, 54, 6}, {16, 10, 30, 20}, {40, 30, 50, 44}};
  Rect box;
  ASSERT_EQ(NnModelForwardFaceRefine(context, picture(100).view(), flatPlane<u8>(kSize, 0).view(),
                                     flatPlane<u8>(context.secondStage, 0).view(), box),
            kOk);
  EXPECT_EQ(box, (Rect{6, 3, 46, 26}));
  // In the band a green of 100 is kept while 70 becomes 0. The speck lies within the box and is
  // removed; the point 34, 34 lies below the box, which ends at 26, and keeps the 250 of the first
  // net.
  for (const auto& [green, band] : {std::pair{100, 100}, {70, 0}}) {
    ASSERT_EQ(NnModelRun(context, picture(green).data, output_.data), kOk);
    EXPECT_NEAR(at(34, 20), 255, 1);
    EXPECT_NEAR(at(23, 20), band, 1);
    EXPECT_EQ(at(10, 14), 0);
    EXPECT_NEAR(at(34, 34), 250, 0.01);
  }
}

TEST_F(TwoStages, ReportEveryRefusedAllocation) {
  for (int request = 0;; ++request) {
    test::TestMemory memory(request);
    // The context is declared after the memory, so it is destroyed before it. The face makes the
    // run go through the refinement too, whose allocations are then refused in turn.
    NnModelContext context = twoNets(&memory);
    context.faces = {{16, 10, 30, 20}};
    const Result result = NnModelRun(context, picture(100).data, output_.data);
    EXPECT_EQ(result, memory.hasRefused() ? kOutOfMemory : kOk) << request;
    if (!memory.hasRefused()) break;
  }
}

}  // namespace
}  // namespace lowlux::drova
