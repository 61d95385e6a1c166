/*
 * Compares the engine's filters with slow, plain models or with small tables of expected samples.
 * The cross medians are checked against a sort of the same points, where an edge rule picks the
 * sample that replaces one outside the plane. Blending, morphology and resizing use inputs small
 * enough to trace by hand, and the prefilter tests go through the parameters that select a median.
 * Targets are filled beforehand with values that stand out, or the original is drawn again, so
 * that untouched samples can be told apart.
 */
#include <gtest/gtest.h>

#include "gloaming/control/filters/cross_medians.h"
#include "gloaming/control/filters/mask_blend.h"
#include "gloaming/control/filters/mask_morphology.h"
#include "gloaming/control/filters/prefilter.h"
#include "gloaming/control/filters/resize_nearest.h"
#include "gloaming/control/test_frames.h"

namespace lowlux::gloaming {
namespace {

using test::planeFromRows;
using test::samePlanes;

// The index that stands for the one `offset` away from `at`.
using EdgeRule = int (*)(int at, int offset, int count);
int repeated(int at, int offset, int count) { return std::clamp(at + offset, 0, count - 1); }
// The edge sample is not repeated: of 10 samples, 9 + 2 gives 20 - 2 - 11 = 7.
int mirrored(int at, int offset, int count) {
  return at + offset < count ? std::abs(at + offset) : 2 * count - 2 - at - offset;
}
// Past the end the offset is turned round: of 10 samples, 8 + 2 gives 6, where the mirror gives 8.
int turnedBack(int at, int offset, int count) {
  return at + offset < count ? std::abs(at + offset) : at - offset;
}
// Past the end it steps back by six: of 67 rows, 66 + 1 gives 61. Before the start it mirrors like
// the two rules above.
int sixBack(int at, int offset, int count) {
  return at + offset < count ? std::abs(at + offset) : at + offset - 6;
}

template <typename T, typename Filter>
void expectCrossMedian(Filter filter, int channels, std::vector<int> distances, EdgeRule columns,
                       EdgeRule rows, bool refusesNoDestination = false) {
  auto src = test::randomPlane<T>({74, 67}, 0, sizeof(T) == 1 ? 255 : 1023);
  // Drawn before any filter runs, because the second pass below overwrites the source.
  const auto expected = test::drawPlane<T>(src.size(), [&](int x, int y) {
    std::vector<int> values{src.at(x, y)};
    for (const int distance : distances) {
      for (const int d : {-distance, distance}) {
        // The edge rule works on whole pixels, so interleaved chroma is compared within its own
        // channel.
        const int pixel = columns(x / channels, d, src.width / channels);
        values.push_back(src.at(pixel * channels + x % channels, y));
        values.push_back(src.at(x, rows(y, d, src.height)));
      }
    }
    std::ranges::sort(values);
    // One centre and four points per distance make an odd count, so the middle one is the exact
    // median.
    return values[values.size() / 2];
  });
  auto dst = test::flatPlane<T>(src.size(), 0, 9);
  // The separate target comes first, while the source is intact. An empty plane then asks for
  // filtering in place; a filter that refuses it gets the source itself as the target.
  for (const Plane<T> to : {dst.view(), refusesNoDestination ? src.view() : Plane<T>()}) {
    // Filters for a single channel have no parameter for the channel count.
    if constexpr (std::is_invocable_v<Filter, MemoryManager*, Plane<T>, Plane<T>>) {
      filter(nullptr, src, to);
    } else {
      filter(nullptr, src, to, channels);
    }
    EXPECT_TRUE(samePlanes(to.data == dst.data ? dst : src, expected))
        << distances.size() << ", " << channels;
  }
}

TEST(CrossMedians, MatchASortOfTheirPoints) {
  for (const int channels : {1, 2}) {
    expectCrossMedian<u8>(CrossMedian3Parallel8, channels, {1}, mirrored, mirrored);
    expectCrossMedian<u16>(CrossMedian3Parallel10, channels, {1}, mirrored, mirrored);
    expectCrossMedian<u8>(CrossMedian5Parallel8, channels, {1, 2}, repeated, repeated);
    expectCrossMedian<u16>(CrossMedian5Parallel10, channels, {1, 2}, repeated, repeated);
  }
  expectCrossMedian<u8>(CrossMedian7Parallel8, 1, {1, 2, 3}, mirrored, sixBack);
  expectCrossMedian<u8>(SparseCrossMedian7Parallel8, 1, {2, 3}, mirrored, turnedBack, true);
  EXPECT_EQ(SparseCrossMedian7Parallel8(nullptr, test::flatPlane<u8>({8, 8}, 0).view(), {}),
            kOutOfMemory);
}

TEST(MaskBlend, MixesTheChosenPlanesBlockByBlock) {
  const auto mask = planeFromRows<u8>({{0, 1}, {128, 255}});
  const struct {
    PixelFormat format;
    // Expected values are by mask row, then column. Mixing rounds down: 200 * 127 / 255 = 99.6
    // gives 99, and 1023 - 23 * 128 / 255 = 1011.5 gives 1011.
    int first, second, plane, expected[2][2];
  } cases[] = {{kNv12, 0, 255, 0, {{0, 1}, {128, 255}}},
               {kNv12, 200, 0, 1, {{200, 199}, {99, 0}}},
               {kP010Lsb, 1023, 1000, 0, {{1023, 1022}, {1011, 1000}}}};
  for (const auto& c : cases) {
    const Image first = flatImage({10, 10}, c.format, c.first);
    // The first image is also the target, so blending has to work in place.
    const Image second = flatImage({10, 10}, c.format, c.second);
    (isP010(c.format) ? MaskBlend10 : MaskBlend8)(first.record, second.record, mask, first.record,
                                                  {c.plane == 0, c.plane == 1});
    const int splitRow = c.plane == 0 ? 8 : 2;  // five samples to one of the mask count as eight
    const Image expected = drawImage({10, 10}, c.format, [&](int plane, int x, int y) {
      // The plane that was not chosen must keep its old value.
      return plane == c.plane ? c.expected[y >= splitRow][x >= 8] : c.first;
    });
    EXPECT_TRUE(sameImages(first.record, expected.record)) << c.first;
  }
}

TEST(MaskMorphology, ErodesWhatIsNotFullAndDilatesWhatIsNotEmpty) {
  // The 64 is neither full nor empty. Erosion treats it as a hole, which also takes the 255 beside
  // it and leaves two columns. Dilation treats it as set: a width of 5 reaches two further, to
  // column 5, which makes six. The outside does not erode the left edge.
  const auto src = planeFromRows<u8>({{255, 255, 255, 64, 0, 0, 0, 0, 0}});
  auto dst = test::flatPlane<u8>(src.size(), 7);
  for (const auto& [operation, width] : {std::pair{MaskErode3Parallel8, 2},
                                         {MaskDilate5Parallel8, 6},
                                         {MaskDilate7Parallel8, 7},
                                         {MaskDilate9Parallel8, 8}}) {
    operation(nullptr, src, dst);
    const auto expected = [end = width](int x, int) { return x < end ? 255 : 0; };
    EXPECT_TRUE(samePlanes(dst, test::drawPlane<u8>(src.size(), expected))) << width;
  }
}

TEST(ResizeNearest, RoundsPositionsAndStaysInside) {
  auto dst = test::flatPlane<u8>({2, 4}, 7);
  ResizeNearestParallel(nullptr, planeFromRows<u8>({{1, 2, 3}, {4, 5, 6}}).view(), dst);
  // Column 1 maps to 1.5 and rounds to 2. Rows map to 0, 0.5, 1 and 1.5; the half rounds up to 1,
  // and the last would be row 2, so it is held at 1.
  EXPECT_TRUE(samePlanes(dst, planeFromRows<u8>({{1, 3}, {4, 6}, {4, 6}, {4, 6}})));
}

TEST(PrefilterFrames, RemovesSpecksWithTheChosenMedian) {
  // A speck and an upright line in luma, a speck in chroma: 200 on 100.
  const struct {
    // The upright line tells the shapes apart. It fills 3 of 9 points in a square of 3 and
    // vanishes, but 3 of 5 in a cross and stays. Size 5 keeps it too, as a cross of 9 points has 5
    // on the line. Even sizes are refused with the frame untouched.
    const char* name;
    int kind, lumaSize, downscale, chromaSize, blend;
    Result result;
    int speck, line, chromaSpeck;
  } cases[] = {{"off", 0, 1, 0, 1, 0, kOk, 200, 200, 200},
               {"square", 0, 3, 0, 1, 0, kOk, 100, 100, 200},
               {"cross", 1, 3, 0, 3, 0, kOk, 100, 200, 100},
               {"wide", 0, 5, 0, 5, 0, kOk, 100, 200, 100},
               {"halved chroma", 0, 1, 1, 3, 0, kOk, 200, 200, 100},
               {"guided", 0, 3, 0, 1, 5, kOk, 150, 150, 200},
               {"even luma", 0, 2, 0, 3, 0, kInvalidArgument, 200, 200, 200},
               {"even chroma", 0, 1, 0, 4, 0, kInvalidArgument, 200, 200, 200}};
  // A quarter of the frame's width and height. At full guide, strength 5 gives 150, halfway
  // between 200 and the median's 100.
  const auto guide = test::flatPlane<u8>({8, 8}, 255);
  for (const PixelFormat format : {kNv21, kP010Lsb}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << ", " << format);
      const Image frame = drawImage({32, 32}, format, [](int plane, int x, int y) {
        return (x == 8 && y == 8) || (plane == 0 && x == 20) ? 200 : 100;
      });
      GloamingParams params;
      params.prefilterKind = c.kind, params.prefilterSizeY = c.lumaSize;
      params.prefilterDownscaleUV = c.downscale, params.prefilterSizeUV = c.chromaSize;
      params.prefilterBlendStrength = c.blend;
      EXPECT_EQ(PrefilterFrames(nullptr, {&frame.record, 1}, params, guide), c.result);
      // For ten bits the strength has no effect, and the plain median result stands.
      const bool ignoresGuide = c.blend && isP010(format);
      EXPECT_EQ(samplesOf(frame.record, 0).at(8, 8), ignoresGuide ? 100 : c.speck);
      EXPECT_EQ(samplesOf(frame.record, 0).at(20, 8), ignoresGuide ? 100 : c.line);
      EXPECT_EQ(samplesOf(frame.record, 1).at(8, 8), c.chromaSpeck);
    }
  }
}

TEST(PrefilterFrames, LeavesChromaThatIsTooSmallToBeHalved) {
  GloamingParams params;
  params.prefilterSizeY = 1, params.prefilterSizeUV = 3, params.prefilterDownscaleUV = 1;
  // Chroma is one pixel wide or one row high here, and half of that would be nothing. The run
  // still succeeds.
  for (const Size size : {Size{2, 32}, {32, 2}}) {
    // The seed is the same for both calls, so the second drawing is the original to compare with.
    const auto draw = [size] { return noisyImage(size, kNv21, 99); };
    const Image frame = draw();
    EXPECT_EQ(PrefilterFrames(nullptr, {&frame.record, 1}, params, {}), kOk);
    EXPECT_TRUE(sameImages(frame.record, draw().record));
  }
}

}  // namespace
}  // namespace lowlux::gloaming
