/*
 * Checks the box, median and 3 x 3 smoothing filters against direct forms that gather a window's
 * values and reduce them. Beyond the border the box and median filters repeat the edge sample,
 * while the smoothing filter mirrors. The same checks run on 8-bit and 16-bit samples, and on
 * planes smaller than the largest window.
 */
#include "gloaming/denoise/filters/local_filters.h"

#include <numeric>

#include "denoise_support.h"

namespace lowlux::gloaming {
namespace {

using namespace test;

int medianOf(std::vector<int> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

template <typename T>
void expectObviousMediansAndMeans(Size size) {
  auto src = randomPlane<T>(size, 0, Depth<T>::kTop);
  const auto around = [&](int x, int y, int xRadius, int yRadius) {
    std::vector<int> values;
    for (int j = -yRadius; j <= yRadius; ++j) {
      for (int i = -xRadius; i <= xRadius; ++i) values.push_back(src.clampedAt(x + i, y + j));
    }
    return values;
  };
  auto dst = flatPlane<T>(size, 0);

  for (const int radius : {1, 8}) {
    BoxMeanParallel<T>(nullptr, src, dst, radius);
    EXPECT_TRUE(samePlanes(dst, drawPlane<T>(size, [&](int x, int y) {
                             const std::vector<int> values = around(x, y, radius, radius);
                             u64 sum = 0;
                             for (const int value : values) sum += value;
                             // Both depths multiply by a truncated reciprocal, but only bytes are
                             // rounded. In a 3 x 3 window over a flat 100, words give 900 * 116508
                             // >> 20 = 99, and bytes give 100.
                             return sizeof(T) == 1
                                        ? (sum * ((1 << 22) / values.size()) + (1 << 21)) >> 22
                                        : sum * ((1 << 20) / values.size()) >> 20;
                           })));
  }

  if constexpr (sizeof(T) == 1) {
    // The window is 7 x 7, so a sum is at most 49 * 255 = 12495 and fits 16 bits.
    auto sums = flatPlane<u16>(size, 0);
    BoxSumPlaneParallel(nullptr, src, sums);
    EXPECT_TRUE(samePlanes(sums, drawPlane<u16>(size, [&](int x, int y) {
                             const std::vector<int> values = around(x, y, 3, 3);
                             return std::reduce(values.begin(), values.end());
                           })));
  }

  EXPECT_EQ(SeparableMedian3x3Parallel<T>(src, dst), kOk);
  EXPECT_TRUE(samePlanes(dst, drawPlane<T>(size, [&](int x, int y) {
                           // Medians of the columns come first, then the median of those three,
                           // which is not the true median of nine. Columns 0 5 5, 0 5 5 and 0 0 0
                           // give 5, while the middle of the nine values is 0.
                           const auto column = [&](int i) { return medianOf(around(i, y, 0, 1)); };
                           return medianOf({column(x - 1), column(x), column(x + 1)});
                         })));

  const auto exact = drawPlane<T>(size, [&](int x, int y) { return medianOf(around(x, y, 1, 1)); });
  Median3x3Parallel<T>(nullptr, src, dst);
  EXPECT_TRUE(samePlanes(dst, exact));
  // Without a destination the filter works in place, so this comes last, once exact no longer
  // needs src.
  Median3x3Parallel<T>(nullptr, src);
  EXPECT_TRUE(samePlanes(src, exact));
}

TEST(LocalFilters, MatchTheObviousForms) {
  for (const Size size : {Size{1, 1}, {2, 5}, {33, 18}}) {
    expectObviousMediansAndMeans<u8>(size);
    expectObviousMediansAndMeans<u16>(size);
  }
}

TEST(Filter3x3Parallel, SpreadsEachChannelAndMirrors) {
  const auto point = planeFromRows<u8>({{0, 0, 0, 0}, {0, 255, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}});
  // Weights 1 2 1 over 4 in both directions give this. Mirroring lets column 0 see column 1 twice,
  // so it gets a half like column 1 itself: 255 / 4 rounds to 64, 255 / 8 to 32 and 255 / 16 to
  // 16.
  const auto spread =
      planeFromRows<u8>({{64, 64, 32, 0}, {64, 64, 32, 0}, {32, 32, 16, 0}, {0, 0, 0, 0}});
  for (const int channels : {1, 3}) {
    const auto interleaved = [&](const Plane<u8>& plane) {
      return drawPlane<u8>({4 * channels, 4}, [&](int i, int y) {
        // Only the last channel carries the picture. The others are a flat 7 and must stay so,
        // which shows that channels do not mix.
        return i % channels == channels - 1 ? plane.at(i / channels, y) : 7;
      });
    };
    const auto src = interleaved(point);
    auto dst = flatPlane<u8>(src.size(), 1);
    EXPECT_EQ(Filter3x3Parallel(nullptr, src, dst, channels), kOk);
    EXPECT_TRUE(samePlanes(dst, interleaved(spread)));
    // Two source rows do not match a destination of four.
    EXPECT_EQ(Filter3x3Parallel(nullptr, src.rows({0, 2}), dst, channels), kInvalidArgument);
  }
}

}  // namespace
}  // namespace lowlux::gloaming
