/*
 * Checks the path from a camera frame to a mask. The small models are built by functions that
 * ComputeNnMask receives as its init argument, so a test chooses the network by passing another
 * function. maskOf runs the whole path for a frame, a size and an orientation, and most tests
 * compare its mask with one computed in the test or with the mask of an equivalent frame. The
 * frames only lend their planes to the records, so they have to live as long as a record is in
 * use.
 */
#include "drova/mask/nn_mask.h"

#include "kernels/turn.h"
#include "net_builder.h"
#include "support/tensors.h"
#include "support/test_memory.h"

namespace lowlux::drova {
namespace {

using test::drawPlane;
using test::flatPlane;
using test::samePlanes;

constexpr int kSide = 112;
constexpr Size kModelSize{kSide, kSide};

// Two biases make two output classes. The prior is declared as an input but no layer reads it, so
// the mask depends on the picture alone. Weights that do not fit the picture's three channels make
// the model fail, which one test uses.
Result initConvolution(NnModelContext& context, int side, const Floats& weights, float bias = 0) {
  NetBuilder builder;
  const NetBuilder::Map picture = builder.input("picture", {3, kSide, kSide});
  builder.input("prior", {1, kSide, kSide});
  builder.output("classes", builder.convolution(picture, side, weights, {bias, bias}));
  return NnModelInitNet(context, kModelSize, builder.blob(), builder.proto(), "picture", "prior",
                        "classes", 128, 1);
}

// Takes what is bright for the person. Both classes have the bias; the gain counts 64ths.
template <int kGain, int kBias = 0>
Result initBrightness(NnModelContext& context) {
  // The first three weights belong to class 0, the last three to class 1, which sees only the
  // middle colour. The settings are template arguments so that an instance keeps the signature
  // that an NnModelInit is called with.
  return initConvolution(context, 1, {0, 0, 0, 0, kGain / 64.f, 0}, kBias);
}

// Tells the colours apart, and all four directions.
Result initLopsided(NnModelContext& context) {
  // Two classes, three colours and 3 x 3 places make 54 weights. The fixed seed keeps them the
  // same on each run, on which the checksum below relies.
  Floats weights = test::randomValues<float>(2 * 3 * 9, 1);
  for (float& weight : weights) weight /= 256;
  return initConvolution(context, 3, weights);
}

// Each plane in a block of its own, with gaps between the rows.
struct Frame {
  OwnedPlane<u8> luma;
  OwnedPlane<u8> pairs;

  // The record points into the planes of this frame. A temporary frame is fine within one full
  // expression, as in maskOf(blockFrame().record(), ...), but not beyond it.
  ImageRecord record(PixelFormat format = kNv21) const {
    return {format, luma.width, luma.height, {luma.data, pairs.data}, {luma.pitch, pairs.pitch}};
  }
};

// Of flat blocks that become the network's pixels, whichever way the frame is turned.
Frame blockFrame() {
  // The frame is 448 x 224, and each 4 x 2 block becomes one of the 112 x 112 pixels of the model.
  constexpr Size kBlock{4, 2};
  const OwnedPlane<u8> luma = test::randomPlane<u8>(kModelSize, 0, 255, 1);
  const OwnedPlane<u8> pairs = test::randomPlane<u8>({kSide, kSide / 2}, 64, 192, 2);
  return {drawPlane<u8>({kBlock.width * kSide, kBlock.height * kSide},
                        [&](int x, int y) { return luma.at(x / kBlock.width, y / kBlock.height); }),
          drawPlane<u8>(
              {kBlock.width * kSide, kBlock.height * kSide / 2},
              [&](int x, int y) {
                // Keeps the two bytes of a pair apart while repeating the pair. For x = 11 the
                // pair is 5, its block 5 / 4 = 1 and the byte 1 * 2 + 1 = 3.
                return pairs.at(x / 2 / kBlock.width * 2 + x % 2, y / kBlock.height);
              },
              6)};
}

template <int kChannels>
OwnedPlane<u8> turned(ConstPlane<u8> plane, int degrees) {
  // Widths are in bytes, so a quarter turn has to convert them: pairs of 448 bytes x 112 rows
  // become 112 * 2 = 224 bytes x 448 / 2 = 224 rows.
  const Size across{plane.height * kChannels, plane.width / kChannels};
  OwnedPlane<u8> result(nullptr, degrees % 180 == 0 ? plane.size() : across);
  turnPlane<kChannels>(plane, result, degrees);
  return result;
}

OwnedPlane<u8> maskOf(const ImageRecord& frame, NnModelInit init, Size size = kModelSize,
                      OrientationCode orientation = OrientationCode::k0) {
  test::TestMemory memory;
  // Filled with 77 so that pixels left unwritten would stand out in the comparison.
  OwnedPlane<u8> mask = flatPlane<u8>(size, 77);
  EXPECT_EQ(ComputeNnMask(&memory, frame, mask, orientation, init), kOk);
  return mask;
}

TEST(NnMask, IsTheStretchedProbabilityPickedHalfAPixelFurtherOn) {
  // Pairs of 128 carry no colour, so all three colours of a pixel equal its luma and the formula
  // below needs only that.
  const Frame frame{test::randomPlane<u8>(kModelSize, 90, 200),
                    flatPlane<u8>({kSide, kSide / 2}, 128)};
  // The biases are beyond what the exponential of a float holds.
  const struct {
    NnModelInit init;
    Size size;
  } cases[] = {{initBrightness<1>, kModelSize},
               {initBrightness<1, 200>, {448, 28}},
               {initBrightness<1, -200>, {56, 896}}};
  // Class 1 scores (luma - 128) / 64 and class 0 scores 0, apart from the bias that both share and
  // that cancels out. A luma of 192 gives 1 / (1 + 1 / e), about 0.73.
  const auto p = [](int luma) { return 1 / (1 + std::exp((128 - luma) / 64.)); };
  for (const auto& c : cases) {
    const Size size = c.size;
    const auto source = [](int i, int length) {
      // At equal sizes this is i + 1, limited to the last pixel 111. At 448 the places 0 and 1
      // pick pixel 0, and place 2 picks pixel 1, since 0.625 + 0.5 is above 1.
      return std::min(int((i + 0.5) * kSide / length + 0.5), kSide - 1);
    };
    const OwnedPlane<u8> expected = drawPlane<u8>(size, [&](int x, int y) {
      const int luma = frame.luma.at(source(x, size.width), source(y, size.height));
      // The lowest and highest luma of the picture, 90 and 200, end up at 0 and 255. The
      // comparison allows a difference of 1 for rounding.
      return 255 * (p(luma) - p(90)) / (p(200) - p(90));
    });
    EXPECT_TRUE(samePlanes(maskOf(frame.record(), c.init, size), expected, 1));
  }
  // Without a gain each pixel has the same probability. There is no range to stretch then, and the
  // mask has to be 0.
  EXPECT_TRUE(samePlanes(maskOf(frame.record(), initBrightness<0>), flatPlane<u8>(kModelSize, 0)));
}

TEST(NnMask, OfATurnedPictureIsTheTurnedMask) {
  // All but the rim of the network's answer, which the mask shows one pixel up and to the left.
  constexpr Rect kInner{0, 0, kSide - 2, kSide - 2};
  const Frame frame = blockFrame();
  const OwnedPlane<u8> upright = maskOf(frame.record(), initLopsided);
  for (const int degrees : {90, 180, 270}) {
    // The picture is turned the other way, so that turning it by degrees sets it upright for the
    // network. The pairs are turned two bytes at a time, or U and V would change places.
    const Frame tilted{turned<1>(frame.luma, 360 - degrees), turned<2>(frame.pairs, 360 - degrees)};
    const OwnedPlane<u8> mask =
        maskOf(tilted.record(), initLopsided, kModelSize, *orientationOf(degrees));
    // Mask pixels 0 to 109 show pixels 1 to 110 of the answer. That leaves out one pixel at each
    // edge, so the same part is compared after any turn.
    EXPECT_TRUE(samePlanes(mask.crop(kInner), turned<1>(upright.crop(kInner), 360 - degrees)))
        << degrees;
  }
}

TEST(NnMask, IsTheSameForEveryLayoutOfAFrameAndOnEveryProcessor) {
  const Frame frame = blockFrame();
  const Size size = frame.luma.size();
  const Image packed = *wicken::imageCreate(nullptr, size, kNv21);
  ASSERT_EQ(wicken::imageCopy(frame.record(), packed.record), kOk);
  const OwnedPlane<u8> expected = maskOf(packed.record, initLopsided);
  u32 checksum = 0;
  // The sum depends on the order of the values and wraps at 32 bits. It ties the mask to exact
  // bytes, so arithmetic that rounds differently on one processor is noticed.
  forEachSample([&](u8 value) { checksum = checksum * 31 + value; }, expected.view());
  EXPECT_EQ(checksum, 531217822u);

  const Frame nv12{
      clonePlane(nullptr, frame.luma.view()),
      drawPlane<u8>(frame.pairs.size(), [&](int x, int y) { return frame.pairs.at(x ^ 1, y); })};
  // Only the rounded mean of each 2 x 2 pixels is the frame's value.
  const auto fullPlane = [&](int offset, int padding) {
    // The four offsets add up to -2. For 100 the pixels are 109, 80, 94 and 115 with the sum 398;
    // rounded, 398 / 4 is 100 again, while cutting off would give 99 and a single pixel would be
    // further off.
    constexpr int kScatter[2][2] = {{9, -20}, {-6, 15}};
    return drawPlane<u8>(
        size,
        [&](int x, int y) {
          return frame.pairs.at((x & ~1) + offset, y / 2) + kScatter[y % 2][x % 2];
        },
        padding);
  };
  // U is the second byte of an NV21 pair and V the first. The different paddings give the planes
  // different pitches, so mixing these up would show.
  const OwnedPlane<u8> u = fullPlane(1, 1);
  const OwnedPlane<u8> v = fullPlane(0, 8);
  const ImageRecord i444{kI444,
                         size.width,
                         size.height,
                         {frame.luma.data, u.data, v.data},
                         {frame.luma.pitch, u.pitch, v.pitch}};
  for (const ImageRecord& record : {frame.record(), nv12.record(kNv12), i444}) {
    EXPECT_TRUE(samePlanes(maskOf(record, initLopsided), expected)) << record.u32Format;
  }
}

TEST(NnMask, RefusesWithoutWritingAndPassesTheModelsCodesOn) {
  const NnModelInit withoutWeights = [](NnModelContext& context) {
    return initConvolution(context, 1, {});
  };
  // Builds a working model and then asks for an output that it does not have, so the error arises
  // only when the net is run.
  const NnModelInit withoutOutput = [](NnModelContext& context) {
    const Result result = initBrightness<1>(context);
    context.outputName = "other";
    return result;
  };
  const Frame frame = blockFrame();
  const struct {
    ImageRecord frame;
    int orientation;
    NnModelInit init;
    Result result;
  } cases[] = {{frame.record(), 0, initLopsided, kUnsupported},
               {frame.record(), 5, initLopsided, kUnsupported},
               {frame.record(kGray8), 1, initLopsided, kUnsupported},
               {withSize(frame.record(kI444), {8, 7}), 1, initLopsided, kUnsupported},
               {frame.record(), 1, withoutWeights, kErrNoNet},
               {frame.record(), 1, withoutOutput, DROVA_ERR_NODE}};
  const MutedLog muted;
  for (const auto& c : cases) {
    // A refusal has to leave the mask as it was, hence the comparison with 77 afterwards.
    OwnedPlane<u8> mask = flatPlane<u8>({8, 8}, 77);
    EXPECT_EQ(ComputeNnMask(nullptr, c.frame, mask, OrientationCode(c.orientation), c.init),
              c.result);
    EXPECT_TRUE(samePlanes(mask, flatPlane<u8>({8, 8}, 77)));
  }
}

TEST(NnMask, ReportsEveryRefusedAllocation) {
  Image frame = *wicken::imageCreate(nullptr, {16, 12}, kI444);
  std::ranges::fill(frame.pixels, 100);
  OwnedPlane<u8> mask(nullptr, {16, 12});
  // Refuses one request after the other, the first, then the second and so on, until a run is
  // through without a refusal. The frame and the mask use other memory and do not count; the
  // quarter turn brings the allocations for turning into play.
  for (int request = 0;; ++request) {
    test::TestMemory memory(request);
    const Result result =
        ComputeNnMask(&memory, frame.record, mask, OrientationCode::k90, initBrightness<1>);
    EXPECT_EQ(result, memory.hasRefused() ? kOutOfMemory : kOk) << request;
    if (!memory.hasRefused()) break;
  }
}

// Only the success of the run is checked, by maskOf; the values of the mask are not.
TEST(NnMask, TheCompiledInModelRuns) { maskOf(blockFrame().record(), NnModelGetInitFunc()); }

}  // namespace
}  // namespace lowlux::drova
