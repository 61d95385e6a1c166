/*
 * Checks binomialRows against a direct sum over the square of taps, for several steps, channel
 * counts, sample types and border rules. Planes smaller than the kernel make nearly every tap use
 * the border rule.
 */
#include "kernels/binomial.h"

#include "support/planes.h"

namespace lowlux {
namespace {

// The widest size takes several stretches.
template <int kTaps, int kStep, int kChannels, typename T>
void expectObviousForm(int low, int high, Borders borders) {
  const std::vector<int> taps = kTaps == 3 ? std::vector{1, 2, 1} : std::vector{1, 4, 6, 4, 1};
  for (const Size pixels : {Size{1, 1}, {2, 3}, {9, 8}, {513 * kStep + 1, 2}}) {
    auto src = test::randomPlane<T>({pixels.width * kChannels, pixels.height}, low, high);
    const Size size{ceilDiv(pixels.width, kStep) * kChannels, ceilDiv(pixels.height, kStep)};
    const auto expected = test::drawPlane<T>(size, [&](int i, int y) {
      int sum = 0;
      for (int k = 0; k < kTaps * kTaps; ++k) {
        // Columns count pixels, not samples. With step 2 and two channels, sample 5 is channel 1
        // of output pixel 2, centred on source column 4.
        const int column = i / kChannels * kStep + k % kTaps - kTaps / 2;
        const T* row = rowWithBorder(src, y * kStep + k / kTaps - kTaps / 2, borders.rows);
        sum += taps[k % kTaps] * taps[k / kTaps] *
               row[insideIndex(column, pixels.width, borders.columns) * kChannels + i % kChannels];
      }
      // The taps sum to 4 or 16, so their square weighs 16 or 256. Floor after adding a half
      // rounds halves upwards for negative sums too: -8 / 16 gives 0, not -1.
      return std::floor(sum / (kTaps == 3 ? 16.0 : 256.0) + 0.5);
    });
    auto dst = test::flatPlane<T>(size, 0);
    binomialRows<kTaps, kStep, kChannels>(src, dst, {0, size.height}, borders);
    EXPECT_TRUE(test::samePlanes(dst, expected)) << kTaps << " taps, step " << kStep;
  }
}

TEST(BinomialRows, MatchTheObviousForm) {
  expectObviousForm<3, 1, 1, u8>(0, 255, kMirroredBorders);
  expectObviousForm<3, 2, 2, u8>(0, 255, {Border::kMirror, Border::kRepeat});
  expectObviousForm<5, 1, 1, i16>(-1000, 1023, kRepeatedBorders);
  expectObviousForm<5, 4, 1, u8>(230, 255, kMirroredBorders);
}

}  // namespace
}  // namespace lowlux
