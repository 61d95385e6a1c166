/*
 * Checks the threaded denoise and sharpening stages by properties instead of exact pictures.
 * entries() wraps each stage as a function that changes a picture in place, and the typed tests
 * run all of them on both depths: the result must not depend on the number of workers or on the
 * memory manager, a failed allocation must leave the picture as it was, and edges must steepen
 * with little added noise. The remaining tests cover refused arguments, lines kept between calls
 * and symmetry under a quarter turn.
 */
#include <functional>

#include "base/parallel.h"
#include "gloaming/threaded/detail_stage.h"
#include "gloaming/threaded/directional_detail.h"
#include "gloaming/threaded/driver.h"
#include "gloaming/threaded/line_denoise.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

constexpr std::array<LevelBoost, 4> kBoosts{{{16, 40}, {8, 40}, {8, 40}, {4, 40}}};

// A vertical step under noise, in 8-bit levels times `unit`.
template <typename T>
OwnedPlane<T> noisyStep(Size size, int noise = 6, int unit = 1 << Depth<T>::kExtraBits) {
  // A new generator for each call makes equal arguments give equal pictures, which the tests below
  // need when they draw the input again.
  Random random;
  return drawPlane<T>(size, [&](int x, int) {
    return unit * ((x < size.width / 2 ? 60 : 180) + random.between(-noise, noise));
  });
}

// Mean difference between vertical neighbours in column 12, without the 9 rows at each end. The
// plane must be higher than 18 rows, and its step must lie well to the right of that column.
double noiseIn(const auto& plane) {
  double sum = 0;
  for (int y = 9; y < plane.height - 9; ++y) sum += std::abs(plane.at(12, y) - plane.at(12, y - 1));
  return sum / (plane.height - 18);
}

// Every entry, as something that changes a picture.
template <typename T>
std::vector<std::function<Result(MemoryManager*, Plane<T>)>> entries() {
  const auto driver = [](int strength) {
    return [=](MemoryManager* memory, Plane<T> image) {
      // Planes with a side below 8 are run with one level, because four levels are refused for
      // them.
      const int levels = std::min(image.width, image.height) < 8 ? 1 : 4;
      // The state is allocated without `memory`, so that only the requests of the run itself are
      // counted and refused.
      ThreadedDenoiseState<T> state(nullptr, image.size(), levels);
      state.memory = memory;
      // With one level a strength of 0 is refused, so the strengths 10 and 0 become 9 and -1
      // there.
      return ThreadedDenoiseRun(state, image, kBoosts, levels == 1 ? strength - 1 : strength);
    };
  };
  return {driver(10), driver(0),
          [](MemoryManager* memory, Plane<T> image) {
            return DetailSharpen(memory, image, kBoosts[0]);
          },
          [](MemoryManager* memory, Plane<T> image) {
            auto detail = flatPlane<i16>(image.size(), 0);
            const Result result = DirectionalDetail<T>(memory, image, detail);
            // Runs even after a failure. The detail then has to be still 0, so that the picture
            // stays as it was.
            mapSamples(image, std::plus<int>(), image, detail);
            return result;
          }};
}

template <typename T>
class ThreadedEntries : public testing::Test {};
using Depths = testing::Types<u8, u16>;
TYPED_TEST_SUITE(ThreadedEntries, Depths, );

TYPED_TEST(ThreadedEntries, GiveTheSameBytesOnAnyThreadsAndMemory) {
  for (const auto& entry : entries<TypeParam>()) {
    // The first three sizes take the path of one level, and the last two that of four.
    for (const Size size : {Size{1, 1}, {3, 70}, {7, 6}, {9, 8}, {51, 203}}) {
      auto expected = noisyStep<TypeParam>(size);
      ASSERT_EQ(entry(nullptr, expected), kOk);
      for (const int workers : {1, 4}) {
        // Holds for this pass of the loop only, while `expected` was made without a budget.
        const WorkerBudget budget(workers);
        TestMemory memory;
        auto image = noisyStep<TypeParam>(size);
        ASSERT_EQ(entry(&memory, image), kOk);
        EXPECT_TRUE(samePlanes(image, expected));
      }
    }
  }
}

TYPED_TEST(ThreadedEntries, LeaveThePictureAloneWhenMemoryRunsOut) {
  const auto before = noisyStep<TypeParam>({24, 16});
  for (const auto& entry : entries<TypeParam>()) {
    auto after = clonePlane(nullptr, before);
    ASSERT_EQ(entry(nullptr, after), kOk);
    // Moves the refusal one request further on each time, until a run ends without meeting it.
    // That last run is compared as well.
    for (int request = 0;; ++request) {
      TestMemory memory(request);
      auto image = clonePlane(nullptr, before);
      const Result result = entry(&memory, image);
      // A refusal may also be survived. What counts is that the result and the picture agree:
      // fully done or untouched.
      ASSERT_TRUE(result == kOk || result == kOutOfMemory);
      ASSERT_TRUE(samePlanes(image, result == kOk ? after : before)) << request;
      if (!memory.hasRefused()) break;
    }
  }
}

TYPED_TEST(ThreadedEntries, SteepenAnEdgeAndHardlyRaiseTheNoise) {
  for (const auto& entry : entries<TypeParam>()) {
    // A unit of 1 keeps both depths at the same numbers, so the thresholds below hold for both.
    auto before = noisyStep<TypeParam>({96, 96}, 2, 1), after = clonePlane(nullptr, before);
    ASSERT_EQ(entry(nullptr, after), kOk);
    // The edge lies between columns 47 and 48, so this compares the second sample on either side
    // of it.
    const auto step = [](const auto& plane) { return plane.at(49, 40) - plane.at(46, 40); };
    EXPECT_GT(step(after), step(before) + 1);
    EXPECT_LT(noiseIn(after), 1.3 * noiseIn(before));
  }
}

TEST(ThreadedDenoiseRun, RefusesAStateThatDoesNotFit) {
  auto image = noisyStep<u8>({6, 16});
  // In turn: too few levels, too many, a strength of 0 with one level, four levels for a side of
  // 6, and a state whose width is not the picture's.
  for (const auto& [size, levels, strength] : {std::tuple{Size{6, 16}, 0, 5},
                                               {{6, 16}, 5, 5},
                                               {{6, 16}, 1, 0},
                                               {{6, 16}, 4, 5},
                                               {{8, 16}, 2, 5}}) {
    ThreadedDenoiseState<u8> state(nullptr, size, levels);
    EXPECT_EQ(ThreadedDenoiseRun8(state, image, kBoosts, strength), kInvalidArgument);
  }
  ThreadedDenoiseState<u8> released(nullptr, image.size(), 2);
  // A released state no longer fits any run, although its size was right.
  ThreadedDenoiseStateRelease(released);
  EXPECT_EQ(ThreadedDenoiseRun8(released, image, kBoosts, 5), kInvalidArgument);
}

TEST(LevelDenoise, SmoothsAlongAnEdgeAtEveryScaleAndCanReuseItsLines) {
  const auto src = noisyStep<u8>({48, 40});
  for (const int scale : {1, 2, 4}) {
    auto dst = flatPlane<u8>(src.size(), 0), again = flatPlane<u8>(src.size(), 0);
    // Filled by the first call. The second one is told by `false` to use the lines as they are.
    OwnedLinePlanes kept(nullptr, src.size());
    ASSERT_EQ(LevelDenoise8(nullptr, src, src, dst, {scale, 100, kept}), kOk);
    EXPECT_LT(noiseIn(dst), 0.4 * noiseIn(src));
    EXPECT_NEAR(dst.at(23 - scale, 20), 60, 10);
    EXPECT_NEAR(dst.at(24 + scale, 20), 180, 10);
    // `again` starts as all 0 and the variance is now 1, so an equal result can only come from the
    // kept lines.
    ASSERT_EQ(LevelDenoise8(nullptr, src, again, again, {scale, 1, kept, false}), kOk);
    EXPECT_TRUE(samePlanes(again, dst));
  }
}

TEST(DetailDenoise, CopiesWithoutNoiseAndRefusesOtherScales) {
  auto values = randomPlane<i16>({8, 8}, -9, 9), dst = flatPlane<i16>({8, 8}, 0);
  EXPECT_EQ(DetailDenoise10(nullptr, values, values, dst, {3, 1}), kUnsupported);
  // Without noise the values are copied before the scale is looked at, so even scale 3 passes.
  EXPECT_EQ(DetailDenoise10(nullptr, values, values, dst, {3, 0}), kOk);
  EXPECT_TRUE(samePlanes(dst, values));
  // As its own guide the plane is signed, and so this flat.
  for (const float variance : {1000.0f, NAN}) {
    // Puts the unsmoothed values back, so a call that writes nothing cannot pass on the flat
    // result of the one before.
    copyPlane(values, dst);
    EXPECT_EQ(DetailDenoise10(nullptr, values, values, dst, {2, variance}), kOk);
    EXPECT_TRUE(samePlanes(dst, flatPlane<i16>({8, 8}, 0), 4));
  }
}

TEST(DirectionalDetail, FavoursNoDirection) {
  // Turns a plane clockwise by a quarter: the bottom left sample goes to the top left. The size is
  // kept, so the plane must be square.
  const auto turned = []<typename T>(const OwnedPlane<T>& plane) {
    return drawPlane<T>(plane.size(),
                        [&](int x, int y) { return plane.at(y, plane.width - 1 - x); });
  };
  const auto detailOf = [](const OwnedPlane<u8>& src) {
    auto detail = flatPlane<i16>(src.size(), 0);
    EXPECT_EQ(DirectionalDetail8(nullptr, src, detail), kOk);
    return detail;
  };
  const auto src = randomPlane<u8>({16, 16}, 0, 40);
  // Compared without a tolerance, so even a rounding or a tie that prefers one direction would
  // show.
  EXPECT_TRUE(samePlanes(detailOf(turned(src)), turned(detailOf(src))));
}

}  // namespace
}  // namespace lowlux::gloaming
