/*
 * Checks the block denoiser and its parts against slow double-precision models. The models build
 * on each other: block origins and an exact transform feed a weighted sum of filtered blocks,
 * which the fast pass must match after rounding. The fast pass followed by a median then serves as
 * the model for the whole denoiser. One checksum pins the exact bytes for two worker counts.
 */
#include "core/denoise/block_denoiser.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "base/parallel.h"
#include "core/denoise/dct.h"
#include "core/denoise/recursive_gaussian.h"
#include "kernels/median.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux {
namespace {

using test::samePlanes;
using ExactBlock = std::array<std::array<double, 16>, 16>;

// The orthonormal DCT as two matrix products.
ExactBlock slowDct(ExactBlock block, bool forward) {
  static const ExactBlock basis = [] {
    ExactBlock b;
    for (int k = 0; k < 16; ++k) {
      for (int n = 0; n < 16; ++n) {
        // Row 0 has sixteen equal terms and is divided by 4, the others by the root of 8, so each
        // row has length 1 and the inverse is the transpose.
        b[k][n] = std::cos((2 * n + 1) * k * std::numbers::pi / 32) / std::sqrt(k ? 8 : 16);
      }
    }
    return b;
  }();
  // Each pass multiplies along the columns and stores the result transposed, so the second pass
  // handles the other direction and puts the block upright again.
  for (int pass = 0; pass < 2; ++pass) {
    ExactBlock next{};
    for (int i = 0; i < 16; ++i) {
      for (int j = 0; j < 16; ++j) {
        for (int n = 0; n < 16; ++n)
          next[i][j] += block[n][i] * (forward ? basis[j][n] : basis[n][j]);
      }
    }
    block = next;
  }
  return block;
}

std::vector<int> slowOrigins(int length) {
  std::vector<int> origins;
  // The last origin is pulled back to end at the border and may repeat: length 17 gives 0 and 1,
  // length 22 gives 0, 6 and 6. A repeated block counts twice, which shifts the average where
  // other blocks overlap it.
  for (int at = 0; at < length - 9; at += 6) origins.push_back(std::min(at, length - 16));
  return origins;
}

// Not yet rounded.
OwnedPlane<double> slowDenoise(ConstPlane<u8> src, float high, float low) {
  auto noise = test::drawPlane<float>(
      {16, 16}, [=](int u, int v) { return u + v < 9 ? low * low : high * high; });
  recursiveGaussianF32(noise, noise, 1);
  // Rises 1, 2, 3, 4 and falls likewise at the far end, so no covered pixel has weight zero.
  const auto window = [](int i) { return std::min({i + 1, 4, 16 - i}); };
  OwnedPlane<double> sum(nullptr, src.size(), 0), weight(nullptr, src.size(), 0);
  for (const int top : slowOrigins(src.height)) {
    for (const int left : slowOrigins(src.width)) {
      ExactBlock block;
      for (int y = 0; y < 16; ++y) std::copy_n(&src.at(left, top + y), 16, block[y].begin());
      block = slowDct(block, true);
      for (int i = 0; i < 256; ++i) {
        double& c = block[i / 16][i % 16];
        // Strong coefficients pass almost unchanged and weak ones nearly vanish: where c * c
        // equals the noise, half of c remains.
        c *= c * c / (c * c + noise.at(i % 16, i / 16));
      }
      block = slowDct(block, false);
      for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 16; ++x) {
          sum.at(left + x, top + y) += block[y][x] * window(x) * window(y);
          weight.at(left + x, top + y) += window(x) * window(y);
        }
      }
    }
  }
  return mappedPlane<double>(
      nullptr, [](double s, double w) { return std::clamp(s / w, 0.0, 255.0); }, sum, weight);
}

// Black, grey and white patches under noise.
OwnedPlane<u8> noisyPatches(Size size) {
  test::Random random;
  return test::drawPlane<u8>(size, [&](int x, int y) {
    return clampTo<u8>((x / 11 + y / 7) % 3 * 130 + random.between(-20, 20));
  });
}

TEST(Dct16x16, MatchesTheMatrixFormAndComesBack) {
  test::Random random;
  DctBlock block;
  ExactBlock samples;
  for (int i = 0; i < 256; ++i)
    samples[i / 16][i % 16] = block[i / 16][i % 16] = random.between(0, 255);
  const ExactBlock spectrum = slowDct(samples, true);

  dct16x16Forward(block, block);
  for (int i = 0; i < 256; ++i) ASSERT_NEAR(block[i / 16][i % 16], spectrum[i / 16][i % 16], 1e-3);
  dct16x16Inverse(block, block);
  for (int i = 0; i < 256; ++i) ASSERT_NEAR(block[i / 16][i % 16], samples[i / 16][i % 16], 1e-3);
}

TEST(RecursiveGaussian, SpreadsAnImpulseLikeAGaussian) {
  for (const float sigma : {1.5f, 4.0f}) {
    auto plane = test::drawPlane<float>({61, 51}, [](int x, int y) { return x == 30 && y == 25; });
    recursiveGaussianF32(plane, plane, sigma);
    // The centre value of a Gaussian of volume 1, about 0.01 for sigma 4; errors may reach 12 % of
    // it.
    const double peak = 1 / (2 * std::numbers::pi * sigma * sigma);
    const auto gaussian = test::drawPlane<double>(plane.size(), [=](int x, int y) {
      return peak * std::exp(-((x - 30) * (x - 30) + (y - 25) * (y - 25)) / (2 * sigma * sigma));
    });
    EXPECT_TRUE(samePlanes(plane, gaussian, 0.12 * peak));
  }
}

// The widest crosses tiles; the highest is cut into bands, which must not see each other's results.
TEST(DctDenoisePlane, RoundsTheObviousFormInPlaceOrNot) {
  for (const Size size : {Size{16, 16}, {17, 21}, {22, 28}, {39, 32}, {513, 19}, {257, 937}}) {
    auto plane = noisyPatches(size);
    auto dst = test::flatPlane<u8>(size, 0, 7);
    test::TestMemory memory;
    const float low = size.width % 2 == 0 ? 25 : 10;
    dctDenoisePlane(&memory, plane, dst, 25, low);
    // Rounding may move a value by 0.5; the rest allows for float arithmetic.
    EXPECT_TRUE(samePlanes(dst, slowDenoise(plane, 25, low), 0.501));
    dctDenoisePlane(&memory, plane, plane, 25, low);
    EXPECT_TRUE(samePlanes(plane, dst));
  }
}

TEST(DenoiseBlocks, GivesTheSameBytesOnEveryProcessorWithAnyWorkers) {
  for (const int workers : {1, 4}) {
    const WorkerBudget budget(workers);
    auto plane = noisyPatches({610, 403});
    denoiseBlocks(nullptr, plane, 6);
    u32 checksum = 0;
    // Unsigned overflow wraps, so the checksum is well defined, and it depends on the order of the
    // samples too.
    forEachSample([&](u8 sample) { checksum = checksum * 31 + sample; }, plane);
    EXPECT_EQ(checksum, 4135936129u) << workers << " workers";
  }
}

TEST(DenoiseBlocks, IsTheBlockPassAndThenTheMedian) {
  auto plane = noisyPatches({40, 30}), expected = noisyPatches({40, 30});
  dctDenoisePlane(nullptr, expected, expected, 15, 15);
  medianFilter3x3(nullptr, expected, expected);
  denoiseBlocks(nullptr, plane, 6);
  EXPECT_TRUE(samePlanes(plane, expected));
}

TEST(DenoiseBlocks, ChangesNothingWithoutSigmaOrRoomForABlock) {
  // A sigma of zero or below, or a side shorter than 16, must leave the plane alone.
  const std::pair<Size, float> cases[] = {
      {{20, 20}, 0}, {{20, 20}, -1}, {{15, 40}, 5}, {{40, 10}, 5}, {{1, 1}, 5}};
  for (const auto& [size, sigma] : cases) {
    auto plane = noisyPatches(size);
    denoiseBlocks(nullptr, plane, sigma);
    EXPECT_TRUE(samePlanes(plane, noisyPatches(size)));
  }
}

}  // namespace
}  // namespace lowlux
