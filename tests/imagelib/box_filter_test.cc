/*
 * Compares box filters, window sums, a blur made of boxes and a window threshold with slow forms
 * that are easy to follow. The integer filters must give the exactly rounded mean. With floats the
 * order of additions shows in the last bits, so slidingMeans repeats that order, restarts
 * included. Expected planes are computed before a filter runs in place, because that overwrites
 * its source.
 */
#include "imagelib/filters/box_filter.h"

#include "kernels/window_sums.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using test::drawPlane;
using test::flatPlane;
using test::randomPlane;
using test::samePlanes;

// Large enough to be cut into bands, the last of them shorter.
constexpr Size kBandedSize{401, 601};

template <typename T, typename Filter>
void expectRoundedMeans(Filter filter, int low, int high) {
  // A window spans 2 * radius + 1 samples and must be smaller than the plane: radius 7 needs 15 of
  // 16, the largest that fits.
  const std::pair<Size, Window> cases[] = {
      {{2, 2}, {0, 0}},   {{4, 4}, {1, 1}},   {{37, 9}, {0, 3}},   {{70, 21}, {2, 5}},
      {{16, 16}, {7, 7}}, {{35, 19}, {8, 8}}, {{45, 12}, {20, 1}}, {kBandedSize, {1, 2}}};
  for (const auto& [size, window] : cases) {
    test::TestMemory memory;
    auto src = randomPlane<T>(size, low, high);
    const auto expected = drawPlane<T>(size, [&](int x, int y) {
      return std::lround(test::plainWindowSum(src, x, y, window.xRadius, window.yRadius) /
                         double(window.size().area()));
    });
    auto dst = flatPlane<T>(size, 0, 5);
    filter(&memory, src, dst, window.xRadius, window.yRadius);
    EXPECT_TRUE(samePlanes(dst, expected));
    // This call has to come second, as it overwrites the source that the first one reads.
    filter(&memory, src, src, window.xRadius, window.yRadius);
    EXPECT_TRUE(samePlanes(src, expected)) << "in place";
  }
}

TEST(BoxFilter, GivesTheRoundedMeanOfBytes) {
  expectRoundedMeans<u8>(boxFilterU8, 0, 255);
  // A 15 x 15 window sums to at most 225 * 255 = 57375, while a 17 x 17 one reaches at least 289 *
  // 240 = 69360, beyond 65535.
  expectRoundedMeans<u8>(boxFilterU8, 240, 255);  // sums on either side of 16 bits
}

TEST(BoxFilter, GivesTheRoundedMeanOfSignedIntegers) {
  expectRoundedMeans<i32>(boxFilterS32, -3000, 3000);
}

// Running sums along each row, then down each column, starting afresh every `bandHeight` rows.
OwnedPlane<float> slidingMeans(Plane<float> src, int radius, int bandHeight) {
  OwnedPlane<float> along(nullptr, src.size());
  for (int y = 0; y < src.height; ++y) {
    const auto at = [&](int x) { return src.clampedAt(x, y); };
    // Columns left of the plane repeat sample 0, so it counts radius times for them and once for
    // itself.
    float sum = (radius + 1) * at(0);
    for (int x = 1; x <= radius; ++x) sum += at(x);
    for (int x = 0; x < src.width; ++x) {
      along.at(x, y) = sum;
      sum += at(x + radius + 1) - at(x - radius);
    }
  }
  OwnedPlane<float> means(nullptr, src.size());
  const float scale = 1.0f / ((2 * radius + 1) * (2 * radius + 1));
  for (int x = 0; x < src.width; ++x) {
    const auto at = [&](int y) { return along.clampedRow(y)[x]; };
    for (int top = 0; top < src.height; top += bandHeight) {
      // The sum holds the 2 * radius rows from top - radius on; the window's last row joins at
      // output. Carrying the sum over from the band above could round differently.
      float sum = 0;
      for (int y = top - radius; y < top + radius; ++y) sum += at(y);
      for (int y = top; y < std::min(top + bandHeight, src.height); ++y) {
        means.at(x, y) = scale * (sum + at(y + radius));
        // The difference is formed first and then added; two separate additions could end in other
        // bits.
        sum += at(y + radius) - at(y - radius);
      }
    }
  }
  return means;
}

TEST(BoxFilter, FloatBitsFollowThePartsAndNeverTheWorkers) {
  // Cutting 601 rows at 50 leaves a last band of one row, and radius 62 makes windows taller than
  // a band. The first two cases differ in workers alone and share one expected result.
  const struct {
    Size size;
    int radius, parts, workers, bandHeight;
  } cases[] = {{kBandedSize, 3, 4, 1, 50},  {kBandedSize, 3, 4, 2, 50},
               {kBandedSize, 62, 4, 8, 50}, {kBandedSize, 3, 2, 8, 100},
               {kBandedSize, 3, 1, 8, 601}, {{33, 40}, 5, 4, 8, 40}};
  for (const auto& c : cases) {
    test::Random random;
    auto plane = drawPlane<float>(c.size, [&](int, int) { return random.real(-9, 99); });
    const auto expected = slidingMeans(plane, c.radius, c.bandHeight);
    const WorkerBudget budget(c.workers);
    // A y radius of 0 stands for the x radius, so the window is square as in slidingMeans.
    boxFilterF32(nullptr, plane, plane, c.radius, 0, c.parts);
    EXPECT_TRUE(samePlanes(plane, expected)) << c.parts << " parts, " << c.workers << " workers";
  }
}

TEST(BoxFilter, RefusesWindowsThatAreNotSmallerThanThePlane) {
  const auto src = randomPlane<u8>({9, 7}, 0, 255);
  auto dst = flatPlane<u8>(src.size(), 5);
  // {4, 1} needs 9 of 9 columns and {1, 3} 7 of 7 rows; {3, 0} uses 3 for both radii and fails on
  // the rows. For 1 << 30 the span 2 * radius + 1 does not fit an int.
  for (const Window window : {Window{4, 1}, {1, 3}, {3, 0}, {-1, 1}, {1 << 30, 1}}) {
    boxFilterU8(nullptr, src, dst, window.xRadius, window.yRadius);
    boxFilterThreshold(nullptr, src, dst, kGrownMask, window.xRadius, window.yRadius);
  }
  boxFilterU8(nullptr, Plane<u8>{}, Plane<u8>{}, 0);
  EXPECT_TRUE(samePlanes(dst, flatPlane<u8>(src.size(), 5)));
}

TEST(WindowSums, StartAtAnyRowAndAskForEachSourceRowOnce) {
  const auto src = randomPlane<i32>({5, 9}, -70000, 70000);
  const std::pair<Window, int> cases[] = {{{1, 2}, 0}, {{1, 2}, 5}, {{6, 11}, 8}};
  for (const auto& [window, firstRow] : cases) {
    int expectedRow = std::max(firstRow - window.yRadius, 0);
    const auto sourceRow = [&](int y) {
      // Rows must be asked for in ascending order without repeats, so a row that counts several
      // times at an edge has to come from what the sums have kept.
      EXPECT_EQ(y, expectedRow++);
      return src.row(y);
    };
    WindowSums<i32, i32> sums(nullptr, src.size(), sourceRow, window, firstRow);
    for (int y = firstRow; y < src.height; ++y) {
      i32 row[5];
      sums.next(row);
      for (int x = 0; x < src.width; ++x)
        EXPECT_EQ(row[x], test::plainWindowSum(src, x, y, window.xRadius, window.yRadius));
    }
  }
}

template <typename T, typename Blur, typename Filter>
void expectBoxPasses(Blur blur, Filter filter, int sigma, const std::vector<int>& radii) {
  auto plane = randomPlane<T>({23, 19}, 0, std::is_same_v<T, u8> ? 255 : 99999);
  auto expected = clonePlane(nullptr, plane);
  // Each pass rounds to integers, so the radii must run in the listed order to give the same
  // samples.
  for (const int radius : radii) filter(nullptr, expected, expected, radius, radius);
  blur(nullptr, plane, sigma);
  EXPECT_TRUE(samePlanes(plane, expected)) << "sigma " << sigma;
}

TEST(GaussianBlur, RunsTheBoxesThatSigmaAsksFor) {
  const std::pair<int, std::vector<int>> cases[] = {
      {1, {}},           {2, {1}},           {3, {1}},          {6, {1, 1, 1, 2}},
      {8, {1, 2, 2, 2}}, {16, {4, 4, 4, 5}}, {24, {6, 6, 7, 7}}};
  for (const auto& [sigma, radii] : cases) {
    expectBoxPasses<u8>(gaussianBlurU8, boxFilterU8, sigma, radii);
    expectBoxPasses<i32>(gaussianBlurS32, boxFilterS32, sigma, radii);
  }
}

TEST(BoxFilterThreshold, MarksEveryWindowThatHoldsASample) {
  auto mask = flatPlane<u8>({40, 30}, 0);
  mask.at(0, 1) = 255;
  // A lone 1 among 25 samples would vanish in a rounded mean, yet it has to count just like the
  // 255.
  mask.at(25, 15) = 1;
  for (const int radius : {2, 12}) {
    for (const ThresholdFill fill : {kGrownMask, kGrownMaskInverted}) {
      const auto expected = drawPlane<u8>(mask.size(), [&](int x, int y) {
        return test::plainWindowSum(mask, x, y, radius, radius) ? fill.anySet : fill.noneSet;
      });
      auto plane = clonePlane(nullptr, mask);
      boxFilterThreshold(nullptr, plane, plane, fill, radius);
      EXPECT_TRUE(samePlanes(plane, expected));
    }
  }
}

}  // namespace
}  // namespace lowlux::wicken
