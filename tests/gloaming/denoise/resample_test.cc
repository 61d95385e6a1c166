/*
 * Checks the steps that shrink, enlarge and correct planes, mostly on rows small enough to work
 * out by hand. Most tests hand literal rows to turns(), which runs one operation into a new plane
 * and compares. The larger block means and the doubling are compared with a per-sample formula on
 * random planes instead. Many expected values hang on how halves round, on edge samples that
 * repeat and on where a depth saturates, so a changed number here means changed output and not
 * just a changed tolerance.
 */
#include "denoise_support.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/resample/binomial_reduce.h"
#include "gloaming/denoise/resample/block_resample.h"
#include "gloaming/denoise/resample/levels.h"
#include "gloaming/denoise/resample/methods.h"
#include "gloaming/denoise/resample/two_times.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

// run(src, dst) must make `expected`.
template <typename In = u8, typename Out = In, typename Run>
testing::AssertionResult turns(const std::vector<std::vector<In>>& rows,
                               const std::vector<std::vector<Out>>& expected, Run run) {
  const auto src = planeFromRows<In>(rows);
  const auto wanted = planeFromRows<Out>(expected);
  return samePlanes(madeBy<Out>(wanted.size(), [&](Plane<Out> dst) { run(src.view(), dst); }),
                    wanted);
}

TEST(BlockMeans, MatchTheObviousForm) {
  const Size size{2 * 261, 3};
  const auto bytes = randomPlane<u8>({4 * size.width, 4 * size.height}, 0, 255);
  // Words close to the top make the limit of 255 matter: sixteen samples of 1023 sum to 16368, and
  // (16368 + 32) / 64 is 256.
  const auto words = randomPlane<u16>(bytes.size(), 1015, 1023);
  // `side` is the block's edge and `channels` the number of interleaved values. For words the
  // divisor is four times the sample count, which also brings 10 bits down to 8.
  const auto meansOf = [&](const auto& src, int side, int channels, int divisor) {
    return drawPlane<u8>(size, [&](int i, int y) {
      int sum = divisor / 2;
      for (int k = 0; k < side * side; ++k) {
        sum +=
            src.at((i / channels * side + k % side) * channels + i % channels, y * side + k / side);
      }
      return std::min(sum / divisor, 255);
    });
  };
  auto dst = flatPlane<u8>(size, 0);
  for (const int channels : {1, 2}) {
    EXPECT_EQ(Downscale4x4ParallelB(bytes, dst, channels), kOk);
    EXPECT_TRUE(samePlanes(dst, meansOf(bytes, 4, channels, 16)));
    EXPECT_EQ(Downscale4x4Parallel(words, dst, channels), kOk);
    EXPECT_TRUE(samePlanes(dst, meansOf(words, 4, channels, 64)));
  }
  EXPECT_EQ(Downscale4x4Parallel(words, dst, 3), kUnsupported);

  auto first = flatPlane<u8>({size.width / 2, size.height}, 0);
  auto second = flatPlane<u8>(first.size(), 0);
  // The destinations set the extent: 261 pairs by 3 rows read only the first 1044 columns and 6
  // rows of the source.
  Downscale2x2ChromaParallelB(bytes, first, second);
  mergePairs(first, second, dst);
  EXPECT_TRUE(samePlanes(dst, meansOf(bytes, 2, 2, 4)));
  Downscale2x2ChromaParallel(words, first, second);
  mergePairs(first, second, dst);
  EXPECT_TRUE(samePlanes(dst, meansOf(words, 2, 2, 16)));
}

TEST(ChromaPairs, AreHalvedAndDoubled) {
  // 60 is a third of 0 plus two thirds of 90, and 36 is a third of 90 plus two thirds of 9. The
  // constant second channel shows that the pairs stay apart.
  EXPECT_TRUE(turns({{0, 255, 90, 255, 9, 255}}, {{60, 255, 36, 255}}, BoxDownscaleParallel));
  EXPECT_TRUE(turns<u16>({{0, 4096}, {90, 4096}, {9, 4096}}, {{60, 4095}, {36, 4095}},
                         BoxDownscaleParallelB));
  // Weights 1-2-1 around every second pair, with the edge repeated: the first channel gives (3 * 0
  // + 16) / 4 = 4 and (16 + 3 * 64) / 4 = 52.
  EXPECT_TRUE(turns({{0, 0, 16, 32, 64, 0}}, {{4, 8, 52, 8}}, Reduce2xParallelB));
  // Between 0 and 1 the half rounds up to 1, but the centre of 0, 1, 0 and 0 is a quarter and
  // gives 0, so the four samples are rounded once, together.
  EXPECT_TRUE(turns({{0, 100, 1, 200}, {0, 50, 0, 50}},
                    {{0, 100, 1, 150, 1, 200, 1, 200, 1, 200},
                     {0, 75, 0, 100, 1, 125, 1, 125, 1, 125},
                     {0, 75, 0, 100, 1, 125, 1, 125, 1, 125}},
                    UpscaleBackParallel));
  EXPECT_TRUE(turns({{10, 20, 30, 40}}, {{10, 20, 20, 30, 30, 40}}, UpscaleBackParallel));
  EXPECT_TRUE(turns<u16>({{1000, 5}}, {{1000, 5}}, UpscaleBackParallelB));
}

TEST(Reductions, KeepTheirBorders) {
  EXPECT_TRUE(turns({{0, 16, 32, 64, 200}}, {{8, 36, 99}}, Reduce2xParallel));
  // With the edges repeated, (3 * 0 + 16) / 4 = 4 and (16 + 3 * 32) / 4 = 28.
  EXPECT_TRUE(turns({{0}, {16}, {32}}, {{4}, {28}}, Downsample2xParallel8));
  // A flat 1023 stops at 1020, while (1023 + 3 * 3) / 4 = 258 is below the limit.
  EXPECT_TRUE(turns<u16>({{1023, 1023, 3}}, {{1020, 258}}, Downsample2xParallel10));
  const std::vector<u8> row{0, 16, 32, 64, 0, 0, 160, 0};
  EXPECT_TRUE(turns({row, row, row, row}, {{12, 28, 28}}, Reduce4xParallel));
}

TEST(PyramidReduceStep, HalvesOrSmoothsTheChroma) {
  Image src = makeImage(nullptr, {8, 8}, kNv21);
  fillPlane(lumaOf(src.record), 70);
  for (int y = 0; y < 4; ++y) {
    // Only the first value of each pair varies. It must arrive in plane 1, and the constant 9 in
    // plane 2.
    std::ranges::copy(std::vector<u8>{0, 9, 16, 9, 32, 9, 80, 9}, chromaOf(src.record).row(y));
  }
  const Image i420 = makeImage(nullptr, {4, 4}, kI420);
  const Image i444 = makeImage(nullptr, {4, 4}, kI444);
  // The last argument has to suit the target's chroma: 1 is refused for I444, which takes 0 below.
  EXPECT_EQ(PyramidReduceStep(nullptr, src.record, i444.record, 1), kUnsupported);
  ASSERT_EQ(PyramidReduceStep(nullptr, src.record, i420.record, 1), kOk);
  ASSERT_EQ(PyramidReduceStep(nullptr, src.record, i444.record, 0), kOk);
  EXPECT_TRUE(samePlanes(lumaOf(i420.record), flatPlane<u8>({4, 4}, 70)));
  // The chroma is halved with weights 1-2-1: (3 * 0 + 16) / 4 = 4 and (16 + 2 * 32 + 80) / 4 = 40.
  EXPECT_TRUE(samePlanes(planeOf(i420.record, 1), planeFromRows<u8>({{4, 40}, {4, 40}})));
  // The chroma keeps its 4x4 size and is only smoothed. The ends are means of two samples, (0 +
  // 16) / 2 = 8 and (32 + 80) / 2 = 56.
  EXPECT_TRUE(
      samePlanes(planeOf(i444.record, 1).rows({3, 4}), planeFromRows<u8>({{8, 16, 40, 56}})));
  EXPECT_TRUE(samePlanes(planeOf(i444.record, 2), flatPlane<u8>({4, 4}, 9)));
}

TEST(Doubling, TakesMidpointsOfMidpointsInAnyBands) {
  const auto coarse = randomPlane<u8>({21, 37}, 0, 255);
  // Rounds up along the row first and again between rows. Samples 0 and 1 over 0 and 0 thus give
  // 1, where a single rounding of the quarter would give 0.
  const auto alongRow = [&](int x, int y) {
    return (coarse.clampedAt(x / 2, y) + coarse.clampedAt((x + 1) / 2, y) + 1) / 2;
  };
  // Around twice the coarse size of 21x37: one less, exact, and one more, where the last coarse
  // sample is repeated.
  for (const Size size : {Size{41, 73}, {42, 74}, {43, 75}}) {
    const auto expected = drawPlane<u8>(size, [&](int x, int y) {
      return (alongRow(x, y / 2) + alongRow(x, (y + 1) / 2) + 1) / 2;
    });
    auto fine = madeBy(size, [&](auto dst) { PyramidExpand(coarse, dst); });
    EXPECT_TRUE(samePlanes(fine, expected));

    auto base = randomPlane<u8>(size, 0, 255, 2);
    // Overwrites `fine` with the corrected picture, so the comparison with `expected` has to come
    // first. The call below must reach the same result in one step and in place.
    BandAddBackOp(base, fine, fine);
    addCoarseCorrection(coarse, base, base);
    EXPECT_TRUE(samePlanes(base, fine));
  }
  EXPECT_TRUE(turns<u16>({{1100, 0}, {1100, 0}}, {{1020, 550, 0}, {1060, 550, 0}, {1100, 550, 0}},
                         [](auto src, auto dst) {
                           Upsample2xKernel10(src, dst, {0, 1});
                           Upsample2xKernel10(src, dst, {1, 2});
                         }));
}

TEST(Corrections, Saturate) {
  const auto a = planeFromRows<u8>({{0, 255, 10, 200}});
  const auto with = [&](auto& operation) {
    return [&](auto b, auto out) { operation(a, b, out); };
  };
  // Stores a - b + 128: 10 - 20 gives 118, while differences of 255 either way end at 0 and 255.
  EXPECT_TRUE(turns({{255, 0, 20, 250}}, {{0, 255, 118, 78}}, with(BandDetailOp)));
  // Computes a + b - 128: 10 + 20 ends at 0, and 200 + 250 at 255.
  EXPECT_TRUE(turns({{255, 0, 20, 250}}, {{127, 127, 0, 255}}, with(BandAddBackOp)));
}

TEST(ResampleMethods, Halve) {
  const std::vector<u8> bytes{0, 16, 32, 65, 0, 0, 160, 0};
  const std::vector<u16> words(bytes.begin(), bytes.end());
  const struct {
    int method;
    std::vector<u8> bytes;
    std::vector<u16> words;
  } cases[] = {
      {0, {8, 49, 0, 80}, {8, 49, 0, 80}},     {1, {4, 36, 16, 80}, {4, 36, 16, 80}},
      {2, {6, 32, 28, 60}, {7, 32, 28, 60}},   {3, {36, 36, 16, 16}, {35, 35, 12, 12}},
      {5, {99, 99, 99, 99}, {99, 99, 99, 99}},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.method);
    const ResampleMethod method{expected.method};
    EXPECT_TRUE(turns({bytes, bytes}, {expected.bytes},
                      [&](auto src, auto dst) { MultiScaleDownPass(src, dst, method); }));
    EXPECT_TRUE(turns<u16>({words, words}, {expected.words},
                           [&](auto src, auto dst) { MultiScaleDownPass10(src, dst, method); }));
  }
  EXPECT_TRUE(
      turns<u16>({{0, 0}, {16, 16}, {32, 32}, {160, 160}}, {{7}, {22}, {22}}, Downsample2xGauss10));
  EXPECT_EQ(Downsample2xGauss8({}, {}), kInvalidArgument);
}

// Across and down alike.
TEST(ResampleMethods, Double) {
  const std::vector<u8> coarse{10, 20, 70};
  // Method 0 mixes 3 to 1, so (3 * 20 + 10) / 4 = 17.5 gives 18. Method 1 puts midpoints between
  // the samples. Method 2 also smooths the samples themselves: (10 + 6 * 20 + 70) / 8 = 25.
  const std::vector<u8> expected[] = {{13, 13, 18, 33, 58, 58},
                                      {10, 15, 20, 45, 70, 70},
                                      {11, 15, 25, 45, 64, 70},
                                      {15, 15, 20, 45, 70, 70}};
  for (int method = 0; method < 4; ++method) {
    // The values vary in one direction only, so each pass shows one axis of the kernel by itself.
    for (const bool across : {true, false}) {
      const auto stripes = [&](const std::vector<u8>& values) {
        const int side = static_cast<int>(values.size());
        return drawPlane<u8>({side, side}, [&](int x, int y) { return values[across ? x : y]; });
      };
      const auto fine = madeBy({6, 6}, [&](auto dst) {
        MultiScaleUpPass({}, stripes(coarse).view(), dst, ResampleMethod{method});
      });
      EXPECT_TRUE(samePlanes(fine, stripes(expected[method]))) << method;
    }
  }
}

TEST(ResampleMethods, FilterWithAnyWeights) {
  const auto with = [](auto& operation, int centre, int divisor) {
    // Only the centre and its right neighbour, of weight 1, count, which makes a mirrored kernel
    // show.
    const Filter3x3Weights filter{{0, 0, 0, 0, static_cast<i16>(centre), 1, 0, 0, 0}, divisor};
    return [&operation, filter](auto src, auto dst) {
      // Picks the call by signature: some operations take the whole plane, others a memory manager
      // and a band of rows. The branch not taken is never instantiated.
      if constexpr (requires { operation(src, dst, filter); }) {
        operation(src, dst, filter);
      } else {
        operation(nullptr, src, dst, filter, {0, dst.height});
      }
    };
  };
  EXPECT_TRUE(turns({{1, 200, 55}}, {{100, 100, 100}}, with(Filter3x3Same8, 128, 0)));
  // (2 * 1000 + 3) / 2 = 1001.5 rounds up to 1002. At the right edge 3 is its own neighbour, and 9
  // / 2 gives 5.
  EXPECT_TRUE(turns<u16>({{1000, 3}}, {{1002, 5}}, with(Filter3x3Same10, 2, 2)));
  // Each second column is filtered: 5 * 255 + 1 stops at 1023, and 5 * 100 + 2 is 502.
  EXPECT_TRUE(
      (turns<u8, u16>({{255, 1, 100, 2}}, {{1023, 502}}, with(Filter3x3DownRows8To10, 5, 1))));
  EXPECT_TRUE(turns<u16>({{1000}}, {{1000, 0}}, with(Upsample2xZeroFill10, 1, 1)));
  EXPECT_TRUE((turns<u16, u8>({{1023}}, {{255, 0}}, with(Upsample2xZeroFill10To8, 1, 1))));
}

}  // namespace
}  // namespace lowlux::gloaming
