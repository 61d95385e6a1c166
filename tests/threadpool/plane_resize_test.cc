/*
 * Compares ResizePlaneParallel with slow forms written here, sample for sample. The general path
 * is checked against obviousBicubic, exact doubling against a filter of its own applied once per
 * direction, and equal sizes against a plain copy. The weights that obviousBicubic borrows from
 * the library are checked separately against the kernel's formula. Further tests cover refused
 * sizes and crops, and a machine that starts no threads.
 */
#include "threadpool/plane_resize.h"

#include <gmock/gmock.h>

#include <cmath>

#include "support/no_threads.h"
#include "support/planes.h"
#include "support/test_memory.h"
#include "threadpool/bicubic.h"

namespace lowlux {
namespace {

using test::samePlanes;

OwnedPlane<u8> obviousBicubic(ConstPlane<u8> src, const Rect& crop, Size size) {
  // Finds the first of four taps and their weights along one axis. With 20 samples from 3 on
  // stretched to 40, i = 1 gives position 3.5, so the taps start at 2 with phase 512. fma rounds
  // once; a separate product and sum could land on another phase.
  const auto tapsOf = [](int i, int start, int from, int to) {
    const float position = std::fma(float(i), float(from) / float(to), float(start));
    const float fraction = position - std::floor(position);
    return std::pair(int(position) - 1, ResizeCubicWeights(int(std::fma(fraction, 1024.f, .5f))));
  };
  return test::drawPlane<u8>(size, [&](int x, int y) {
    const auto [left, wx] = tapsOf(x, crop.left, crop.width(), size.width);
    const auto [top, wy] = tapsOf(y, crop.top, crop.height(), size.height);
    // Two weights in 1/1024 multiply to a scale of 2^20, so half of that rounds to nearest.
    int sum = 1 << 19;
    for (int j = 0; j < 4; ++j) {
      for (int i = 0; i < 4; ++i) sum += wx[i] * wy[j] * src.clampedAt(left + i, top + j);
    }
    // Negative weights can carry the sum below 0 or above 255.
    return std::clamp(sum >> 20, 0, 255);
  });
}

// Doubles the width and transposes: twice over, that doubles a plane.
OwnedPlane<u8> doubledAndTransposed(ConstPlane<u8> src) {
  // The drawn column is the source row, hence the lambda's swapped names.
  return test::drawPlane<u8>({src.height, 2 * src.width}, [&](int y, int x) {
    const auto at = [&](int offset) { return src.clampedAt(x / 2 + offset, y); };
    // Even positions copy a sample. Odd ones take weights -1, 9, 9, -1 that sum to 16: four
    // samples of 100 give (1800 - 200 + 8) >> 4 = 100.
    return x % 2 == 0 ? at(0) : std::clamp((9 * (at(0) + at(1)) - at(-1) - at(2) + 8) >> 4, 0, 255);
  });
}

TEST(ResizeCubicWeights, AreKeysKernelPlusAHalfTruncated) {
  EXPECT_THAT(ResizeCubicWeights(0), testing::ElementsAre(0, 1024, 0, 0));
  // Truncation goes towards zero: the first weight is -72 + 0.5 = -71.5, which becomes -71. The
  // four therefore sum to 1026, not 1024.
  EXPECT_THAT(ResizeCubicWeights(256), testing::ElementsAre(-71, 888, 232, -23));
  // A fraction just below 1 rounds to phase 1024, which must mean the next sample.
  EXPECT_THAT(ResizeCubicWeights(1024), testing::ElementsAre(0, 0, 1024, 0));
  for (int phase = 0; phase < 1024; ++phase) {
    const float t = phase / 1024.f;
    const float u = t + 1;
    const float near = std::fma(t * t, std::fma(1.5f, t, -2.5f), 1.f);
    const float far = std::fma(u, std::fma(u, std::fma(-.5f, u, 2.5f), -4.f), 2.f);
    ASSERT_EQ(ResizeCubicWeights(phase)[1], int(std::fma(near, 1024.f, .5f))) << phase;
    ASSERT_EQ(ResizeCubicWeights(phase)[0], int(std::fma(far, 1024.f, .5f))) << phase;
  }
}

TEST(ResizePlane, BicubicMatchesTheObviousForm) {
  const struct {
    Size from;
    Rect crop;
    Size to;
  } cases[] = {
      {{5, 5}, {0, 0, 5, 5}, {37, 41}},
      {{131, 97}, {0, 0, 131, 97}, {5, 6}},
      {{40, 30}, {0, 0, 40, 30}, {80, 30}},
      {{40, 30}, {3, 2, 23, 17}, {40, 30}},  // a crop is never doubled
      {{67, 45}, {9, 7, 67, 45}, {67, 45}},
      {{4000, 12}, {8, 1, 3986, 11}, {4000, 12}},
  };
  for (const auto& c : cases) {
    // Lives for one case, so a leaked block is reported with the case that caused it.
    test::TestMemory memory;
    const auto src = test::randomPlane<u8>(c.from, 0, 255);
    auto dst = test::flatPlane<u8>(c.to, 0, 5);
    ASSERT_EQ(ResizePlaneParallel(&memory, src, dst, c.crop), kOk);
    EXPECT_TRUE(samePlanes(dst, obviousBicubic(src, c.crop, c.to)));
  }
}

TEST(ResizePlane, DoublingMatchesTheObviousForm) {
  for (const Size size : {Size{5, 5}, Size{70, 9}, Size{33, 61}}) {
    const auto src = test::randomPlane<u8>(size, 0, 255);
    auto dst = test::flatPlane<u8>({2 * size.width, 2 * size.height}, 0);
    // A crop without height stands for the whole source here.
    ASSERT_EQ(ResizePlaneParallel(nullptr, src, dst, {0, 0, size.width, 0}), kOk);
    EXPECT_TRUE(samePlanes(dst, doubledAndTransposed(doubledAndTransposed(src).view())));
  }
}

TEST(ResizePlane, EqualSizesAreCopiedHoweverSmall) {
  const auto src = test::randomPlane<u8>({4, 6}, 0, 255);
  // Rects hold corners, so the second crop is 3 x 2, a size too small for real resizing.
  for (const Rect& crop : {Rect{0, 0, 4, 6}, Rect{1, 2, 4, 4}}) {
    auto dst = test::flatPlane<u8>(crop.size(), 0, 9);
    ASSERT_EQ(ResizePlaneParallel(nullptr, src, dst, crop), kOk);
    EXPECT_TRUE(samePlanes(dst, src.crop(crop)));
  }
}

TEST(ResizePlane, RefusesTinySizesAndCropsOutsideTheSource) {
  const struct {
    Size from;
    Rect crop;
    Size to;
  } cases[] = {
      {{4, 9}, {}, {8, 18}},           {{9, 9}, {}, {9, 4}},
      {{9, 9}, {1, 1, 5, 9}, {8, 8}},  {{9, 9}, {-1, 0, 7, 8}, {8, 8}},
      {{9, 9}, {0, 2, 9, 10}, {7, 7}}, {{9, 9}, {8, 8, 1, 1}, {8, 8}},
  };
  for (const auto& c : cases) {
    // The source is all 9 and the destination all 0, so a write before the refusal would show.
    auto dst = test::flatPlane<u8>(c.to, 0);
    EXPECT_EQ(ResizePlaneParallel(nullptr, test::flatPlane<u8>(c.from, 9).view(), dst, c.crop),
              kInvalidArgument);
    EXPECT_TRUE(samePlanes(dst, test::flatPlane<u8>(c.to, 0)));
  }
}

TEST(ResizePlane, SucceedsWhenNoThreadCanBeStarted) {
  const test::NoThreads noThreads;
  const auto src = test::randomPlane<u8>({20, 20}, 0, 255);
  auto dst = test::flatPlane<u8>({23, 31}, 0);
  ASSERT_EQ(ResizePlaneParallel(nullptr, src, dst), kOk);
  EXPECT_TRUE(samePlanes(dst, obviousBicubic(src, Rect::of(src.size()), dst.size())));
}

}  // namespace
}  // namespace lowlux
