// What holds for every mode, on one scene: a step between two flat halves, under noise.
#include "base/parallel.h"
#include "denoise_support.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/modes/chroma_guided.h"
#include "gloaming/denoise/modes/chroma_quarter.h"
#include "gloaming/denoise/modes/coring_sharpen.h"
#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/denoise/modes/luma_multi_scale.h"
#include "gloaming/denoise/modes/multi_scale_bilateral.h"
#include "gloaming/denoise/modes/pyramid_denoise.h"
#include "gloaming/denoise/resample/block_resample.h"
#include "gloaming/denoise/resample/levels.h"
#include "kernels/binomial.h"
#include "support/refusals.h"
#include "support/test_memory.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr Size kSize{96, 72};
constexpr float kStrengths[] = {60, 60, 30, 15};
constexpr LevelBoost kBoosts[] = {{20, 20}, {10, 20}, {10, 20}};

// An NV21 image whose planes are views that end with their last sample.
struct Scene {
  explicit Scene(Size size)
      : luma(noisy(size, 1)), chroma(noisy({roundDown(size.width, 2), size.height / 2}, 2)) {}

  // For chroma, x counts samples and not pairs, so the two channels of a pair lie on the same side
  // as long as half the width is even.
  static int clean(int x, int width) { return x < width / 2 ? 70 : 170; }

  // The noise comes in clumps of 6 x 6, which the reduced levels still see.
  static OwnedPlane<u8> noisy(Size size, u32 seed) {
    const auto noise = randomPlane<int>(size, -3, 3, seed);
    // Noise of at most 3 keeps samples within 67 to 173, far from both ends of the byte range. The
    // seeds are fixed, so scenes of one size start out equal.
    return drawPlane<u8>(
        size, [&](int x, int y) { return clean(x, size.width) + noise.at(x / 6, y / 6); }, 0);
  }

  ImageRecord record() const {
    return {kNv21, luma.width, luma.height, {luma.data, chroma.data}, {luma.pitch, chroma.pitch}};
  }

  OwnedPlane<u8> luma;
  OwnedPlane<u8> chroma;
};

struct Call {
  MemoryManager* memory;
  ImageRecord image;
  // Initialised from image, which therefore has to be declared before it.
  Plane<u8> luma = lumaOf(image);

  Result pyramid(PyramidMode mode, int variant = 2) const {
    // The result goes into luma, so source and guide are a copy. It is made without the manager
    // under test, so that only requests of the mode itself are counted or refused.
    const auto src = clonePlane(nullptr, luma);
    return PyramidDenoise(memory, src, src, luma, kStrengths, variant, mode);
  }

  // Widens the luma to ten bits, runs the mode in place on the words and rounds back. A word of
  // 281 gives (281 + 2) / 4 = 70. The temporary words bypass the manager under test here too.
  Result inTenBits(auto run) const {
    auto words = mappedPlane<u16>(
        nullptr, [](u8 byte) { return 4 * byte; }, luma);
    const Result result = run(words.view());
    mapSamples(
        luma, [](u16 word) { return (word + 2) / 4; }, words);
    return result;
  }
};

// Tells the step test which plane may change, and whether its noise has to shrink or grow.
enum Effect { kCleansLuma, kCleansChroma, kSharpens };

// The name becomes part of the test's name, so it has to be unique and made of letters and digits.
// The lambdas capture nothing, which lets them convert to a plain function pointer.
struct Mode {
  const char* name;
  Effect effect;
  Result (*run)(Call);
};

const Mode kModes[] = {
    {"LineBlend", kCleansLuma, [](Call c) { return c.pyramid(PyramidMode::kLineBlend); }},
    {"InheritedLines", kCleansLuma, [](Call c) { return c.pyramid(PyramidMode::kLineBlend, 4); }},
    {"GuidedRange", kCleansLuma, [](Call c) { return c.pyramid(PyramidMode::kGuidedRange); }},
    {"GuidedDirectional", kCleansLuma,
     [](Call c) { return c.pyramid(PyramidMode::kGuidedDirectional); }},
    {"Directional", kCleansLuma, [](Call c) { return c.pyramid(PyramidMode::kDirectional); }},
    {"RangeKernel", kCleansLuma, [](Call c) { return c.pyramid(PyramidMode::kRangeKernel); }},
    {"Weighted", kCleansLuma,
     [](Call c) { return PyramidDenoiseWeighted(c.memory, c.luma, c.luma, {}, 1, kStrengths); }},
    {"Bilateral8", kCleansLuma,
     [](Call c) { return MultiScaleBilateral<u8>(c.memory, c.luma, c.luma, {}, 60, false, 4); }},
    {"Bilateral10", kCleansLuma,
     [](Call c) {
       return c.inTenBits([&](auto words) {
         return MultiScaleBilateral<u16>(c.memory, words, words, {}, 60, true, 4);
       });
     }},
    {"MultiScale8", kCleansLuma,
     [](Call c) { return LumaDenoiseMultiScale8(c.memory, c.luma, c.luma, 20); }},
    {"MultiScale10", kCleansLuma,
     [](Call c) {
       return c.inTenBits(
           [&](auto words) { return LumaDenoiseMultiScale10(c.memory, words, words, 20); });
     }},
    {"ChromaGuided", kCleansChroma,
     [](Call c) { return ChromaDenoiseGuided(c.memory, c.image, c.image, 7, 10); }},
    {"ChromaQuarter", kCleansChroma,
     [](Call c) { return ChromaDenoiseQuarter(c.memory, c.image, c.image, 100); }},
    {"MedianBox", kSharpens,
     [](Call c) { return LumaMedianBoxSharpen<u8>(c.memory, c.luma, 2, 10); }},
    {"BoostByRange", kSharpens,
     [](Call c) { return PyramidDetailBoost(c.memory, c.luma, kBoosts, 50, DetailPath::kRange); }},
    {"BoostByLines", kSharpens,
     [](Call c) { return PyramidDetailBoost(c.memory, c.luma, kBoosts, 50, DetailPath::kWeight); }},
};

// How far a plane lies from the clean scene: on average, and in the mean square off the step.
std::pair<double, double> errorsOf(const Plane<u8>& plane) {
  double sum = 0, squares = 0;
  for (int y = 0; y < plane.height; ++y) {
    for (int x = 0; x < plane.width; ++x) {
      const int error = plane.at(x, y) - Scene::clean(x, plane.width);
      // Skips the 31 columns nearest the step, where smoothing or sharpening changes samples by
      // more than the noise. The sums are still divided by the whole area, which does no harm as
      // long as results are compared only between planes of one size.
      if (std::abs(x - plane.width / 2) < 16) continue;
      sum += error;
      squares += error * error;
    }
  }
  return {sum / plane.size().area(), squares / plane.size().area()};
}

class EveryMode : public testing::TestWithParam<Mode> {
 protected:
  // Runs the mode on a fresh scene, so results from different calls can be compared byte by byte.
  Scene after(MemoryManager* memory = nullptr) const {
    Scene scene(kSize);
    EXPECT_EQ(GetParam().run({memory, scene.record()}), kOk);
    return scene;
  }
};

TEST_P(EveryMode, DoesWhatItsNameSaysAndKeepsTheStep) {
  const Scene before(kSize);
  const Scene result = after();
  const bool onChroma = GetParam().effect == kCleansChroma;
  const auto& changed = onChroma ? result.chroma : result.luma;
  // The plane that the mode is not meant for must come back unchanged.
  EXPECT_TRUE(onChroma ? samePlanes(result.luma, before.luma)
                       : samePlanes(result.chroma, before.chroma));

  const auto [biasBefore, noiseBefore] = errorsOf(onChroma ? before.chroma : before.luma);
  const auto [bias, noise] = errorsOf(changed);
  // Cleaning may not shift the overall level, so the mean error has to stay where the noise put
  // it.
  EXPECT_NEAR(bias, biasBefore, 0.7);
  if (GetParam().effect == kSharpens) {
    EXPECT_GT(noise, noiseBefore);
  } else {
    EXPECT_LT(noise, 0.8 * noiseBefore);
  }
  for (int y = 0; y < changed.height; ++y) {
    // The clean step is 100 and the noise takes at most 6 off it. Columns 52 and 42 are both even,
    // so on chroma the same channel of two pairs is compared.
    EXPECT_GT(changed.at(kSize.width / 2 + 4, y) - changed.at(kSize.width / 2 - 6, y), 75) << y;
  }
}

TEST_P(EveryMode, GivesTheSameBytesOnAnyThreadsAndMemory) {
  // The reference comes from a run with no manager and the default number of workers.
  const Scene expected = after();
  for (const int workers : {1, 4}) {
    const WorkerBudget budget(workers);
    TestMemory garbage;
    const Scene result = after(&garbage);
    EXPECT_TRUE(samePlanes(result.luma, expected.luma));
    EXPECT_TRUE(samePlanes(result.chroma, expected.chroma));
  }
}

TEST_P(EveryMode, TakesOrRefusesAwkwardSizes) {
  // Only 9 x 11 and 19 x 66 have both sides at 8 or more, so these two must succeed. The others
  // may be refused, but with kInvalidArgument alone. At 1 x 1 the chroma plane is empty.
  for (const Size size : {Size{1, 1}, {2, 3}, {5, 4}, {9, 11}, {3, 67}, {70, 2}, {19, 66}}) {
    const Scene scene(size);
    const Result result = GetParam().run({nullptr, scene.record()});
    const bool tiny = std::min(size.width, size.height) < 8;
    EXPECT_TRUE(result == kOk || (tiny && result == kInvalidArgument)) << size.width;
  }
}

TEST_P(EveryMode, GivesItsPictureOrThrowsWhenMemoryIsRefused) {
  const auto run = [](TestMemory& memory, const Scene& scene) {
    return reportingOutOfMemory([&] { return GetParam().run({&memory, scene.record()}); });
  };
  constexpr Size kSmall{20, 16};
  // This scene becomes the reference when the counting run below filters it, and the same run
  // tells how many requests there are to refuse.
  const Scene expected(kSmall);
  TestMemory counter;
  ASSERT_EQ(run(counter, expected), kOk);
  // Each round refuses one request by its index. The stride may pass over some when there are
  // many.
  for (int refused = 0; refused < counter.requests();
       refused += refusalStride(counter.requests())) {
    TestMemory memory(refused);
    const Scene scene(kSmall);
    const Result result = run(memory, scene);
    // Giving up is allowed. A mode that carries on without the refused memory must deliver exactly
    // the reference bytes.
    if (result == kOutOfMemory) continue;
    EXPECT_EQ(result, kOk);
    EXPECT_TRUE(samePlanes(scene.luma, expected.luma)) << refused;
    EXPECT_TRUE(samePlanes(scene.chroma, expected.chroma)) << refused;
  }
}

INSTANTIATE_TEST_SUITE_P(Denoise, EveryMode, testing::ValuesIn(kModes),
                         [](const auto& entry) { return entry.param.name; });

// One pass of ChromaDenoiseQuarter over the reduced planes.
OwnedPlane<u8> obviousPass(Plane<u8> luma, Plane<u8> pairs, Point<int> along, int strength,
                           int step, int radius) {
  // The two branches meet at strength 50, where both give 12.
  const double scale = strength <= 50 ? 6 + 0.12 * strength : 0.24 * strength;
  // strength / 4 is an integer division: 15 gives 25 - 3 = 22, and so 0.0484.
  const double least = std::pow(0.01 * (25 - strength / 4), 2);
  return drawPlane<u8>(pairs.size(), [&](int i, int y) {
    const Point<int> own{i / 2, y};
    // Measures how far the sample lies from the centre, in quarters of the distance to a corner.
    // On a 24 x 18 plane the divisor is 21, so the corner 0, 0 gives 84 / 21 = 4. The smaller
    // factor there lowers the loss, which smooths more.
    const int ring = 4 * (std::abs(own.x - luma.width / 2) + std::abs(y - luma.height / 2)) /
                     (luma.width / 2 + luma.height / 2);
    const double factor = ring < 2 ? 1 : ring == 2 ? 0.8 : 0.7;
    // The sample itself enters with the full weight of 255, so the total is never zero and d == 0
    // is skipped below.
    int total = 255, sum = 255 * pairs.at(i, y);
    // Near the low edge the taps start at sample 0 instead of at -radius, which shifts their
    // phase. With radius 18 and step 4 they are -18, -14, up to 18 inside, but -5, -1, 3 and so on
    // at coordinate 5. At the high edge, taps are simply dropped.
    for (int d = -std::min(radius, along.x ? own.x : y); d <= radius; d += step) {
      const Point<int> tap = own + along * d;
      if (d == 0 || tap.x >= luma.width || tap.y >= luma.height) continue;
      double squares = std::pow(luma.at(own.x, y) - luma.at(tap.x, tap.y), 2);
      // Both channels enter the distance, so the two samples of a pair share their weights and are
      // not pulled apart.
      for (const int c : {0, 1})
        squares += 4 * std::pow(pairs.at(2 * own.x + c, y) - pairs.at(2 * tap.x + c, tap.y), 2);
      const double loss = 0.2 * (least + (1 - least) * d * d / (scale * scale)) * factor * squares /
                          std::pow(255 * 0.00027 * strength, 2);
      // The weight is rounded to a byte before and after cubing, and a model without the inner
      // rounding would differ. A loss of 0.5 gives 128, then 255 * (128 / 255) cubed, or 32.
      const int weight =
          std::lround(255 * std::pow(std::round(255 * std::max(1 - loss, 0.0)) / 255, 3));
      total += weight;
      sum += weight * pairs.at(2 * tap.x + i % 2, tap.y);
    }
    return (sum + total / 2) / total;
  });
}

TEST(ChromaDenoiseQuarter, MatchesTheObviousForm) {
  // The strengths fall into four ranges of the filter, each with its own tap spacing and radius.
  for (const auto& [strength, step, radius] :
       {std::array{10, 1, 7}, {15, 2, 7}, {35, 3, 10}, {75, 4, 18}}) {
    Scene scene(kSize);
    // The spread of the samples grows with the strength, from 100 to 105 at 10 and up to 137 at
    // 75, as the tolerated difference does too.
    scene.chroma = randomPlane<u8>(scene.chroma.size(), 100, 100 + strength / 2, 1, 9);
    auto luma = madeBy(levelSize(kSize, 2), [&](auto dst) {
      binomialRows<5, 4>(scene.luma, dst, {0, dst.height}, kRepeatedBorders);
    });
    // The reduced chroma has one pair for each sample of the reduced luma, so both are indexed by
    // the same position.
    auto pairs = madeBy({2 * luma.width, luma.height},
                        [&](auto dst) { PyramidReduceLevel(scene.chroma, dst, 2); });
    // The horizontal pass comes first, and the vertical one reads its result. The other order
    // would round differently.
    for (const Point<int> along : {Point{1, 0}, {0, 1}})
      pairs = obviousPass(luma, pairs, along, strength, step, radius);
    // Drawn before the run, which filters the scene's chroma in place.
    const auto expected =
        madeBy(scene.chroma.size(), [&](auto dst) { UpscaleBackParallel(pairs, dst); });
    ASSERT_EQ(ChromaDenoiseQuarter(nullptr, scene.record(), scene.record(), strength), kOk);
    EXPECT_TRUE(samePlanes(scene.chroma, expected)) << strength;
  }
}

// The ripple is too fine to be corrected, and sits under a bump that is.
TEST(LumaDenoiseMultiScale, OddSamplesMoveByOneLess) {
  // Rows 32 to 39 are raised by 10, and odd columns by 1.
  auto luma =
      drawPlane<u8>({64, 64}, [](int x, int y) { return 100 + x % 2 + (y / 8 == 4 ? 10 : 0); });
  ASSERT_EQ(LumaDenoiseMultiScale8(nullptr, luma, luma, 500), kOk);
  EXPECT_LT(luma.at(30, 36), 108);
  // If the even sample falls from 110 to 107, the odd one falls by one less, from 111 to 109, and
  // the ripple widens to 2. Below the bump the even sample rises by one more than its neighbour,
  // so the two meet.
  EXPECT_EQ(luma.at(31, 36) - luma.at(30, 36), 2);
  EXPECT_GT(luma.at(30, 26), 100);
  EXPECT_EQ(luma.at(31, 26), luma.at(30, 26));
  EXPECT_EQ(LumaDenoiseMultiScale8(nullptr, luma, luma, 0), kInvalidArgument);
}

TEST(YuvToBgrParallel, TakesThePairsAsVThenU) {
  auto luma = planeFromRows<u8>({{0, 100, 255}});
  const auto pairs = planeFromRows<u8>({{255, 128, 100, 178, 128, 128}});
  const Image guide = makeImage(nullptr, {3, 1}, kBgr24);
  ASSERT_EQ(YuvToBgrParallel(luma, pairs, guide.record), kOk);
  // Output is blue, green, red, without an offset on luma. The second pixel has V - 128 = -28 and
  // U - 128 = 50: blue is 100 + 1.772 * 50 = 189, and red is 100 - 1.402 * 28 = 61. In the first,
  // green falls below zero and is held at 0.
  EXPECT_TRUE(samePlanes(planeOf(guide.record, 0),
                         planeFromRows<u8>({{0, 0, 178, 189, 103, 61, 255, 255, 255}})));
  EXPECT_EQ(YuvToBgrParallel(luma, pairs, grayImageOf(luma)), kInvalidArgument);
}

}  // namespace
}  // namespace lowlux::gloaming
