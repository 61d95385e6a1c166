/*
 * Compares the unsharp mask with a slow scalar form of the same arithmetic, then with single spots
 * worked by hand. The random planes run from dark to bright along x and from calm to noisy along
 * y, so one plane reaches the noise, shadow and highlight branches. Sharpening runs in place
 * there, so the expected plane is computed first.
 */
#include "imagelib/filters/unsharp_mask.h"

#include "kernels/window_sums.h"
#include "support/planes.h"
#include "support/test_memory.h"

namespace lowlux::wicken {
namespace {

using test::flatPlane;
using test::samePlanes;

// In doubles and integer divisions.
int obviousSharpened(int sample, int sum, int area, int amount) {
  // This is the sample's distance from the window mean times the area, which keeps it an integer.
  int detail = area * sample - sum;
  const double noise = 7 * area;
  if (std::abs(detail) < noise) {
    // Below 7 levels the detail shrinks to its cube over noise squared, which meets the identity
    // exactly at the threshold.
    detail = static_cast<int>(detail / noise * detail / noise * detail / noise * noise + 0.5);
  }
  // Darkening fades out towards black: sample 8 keeps a quarter of its detail. Brightening
  // likewise fades to nothing at 255.
  if (sample < 32 && detail < 0) detail -= (32 - sample) * detail / 32;
  if (sample > 210 && detail > 0) detail -= (sample - 210) * detail / 45;
  const int gain = (256 * amount + 50) / 100;
  // The 14-bit reciprocal and 8-bit gain make 22 bits, but the shift is 21, so an amount of 100
  // adds twice the detail. A spot of 108 on 100 at radius 3 has detail 384, and 256 * 384 * 334 >>
  // 21 = 15 gives 123.
  return std::clamp(sample + (gain * detail * ((area / 2 + 16384) / area) >> 21), 0, 255);
}

void expectObviousResult(Size size, int radius, int amount) {
  test::Random random;
  auto plane = test::drawPlane<u8>(size, [&](int x, int y) {
    const int noise = 1 + y * y * 120 / (size.height * size.height);
    return std::clamp(x * 255 / size.width + random.between(-noise, noise), 0, 255);
  });
  const Window window{radius, radius};
  OwnedPlane<u8> expected(nullptr, size);
  mapWindowSums(nullptr, plane, expected, window, [&](int sum, u8 sample) {
    return obviousSharpened(sample, sum, window.size().area(), amount);
  });
  test::TestMemory memory;
  sharpenUnsharpMask(&memory, plane, plane, radius, amount);
  EXPECT_TRUE(samePlanes(plane, expected)) << "radius " << radius << ", amount " << amount;
}

TEST(UnsharpMask, MatchesExactArithmeticAtEveryRadius) {
  for (int radius = 0; radius <= 8; ++radius) expectObviousResult({259, 120}, radius, 200);
}

TEST(UnsharpMask, GivesTheSameBytesWithAnyNumberOfWorkers) {
  for (const int workers : {1, 2, 8}) {
    const WorkerBudget budget(workers);
    expectObviousResult({401, 601}, 3, 30);
  }
}

TEST(UnsharpMask, RaisesDetailAndSparesNoise) {
  const struct {
    int background, spot, amount, sharpened;
  } cases[] = {{100, 101, 100, 101}, {100, 108, 100, 123}, {100, 108, 0, 108},
               {100, 92, 50, 84},    {20, 8, 100, 2},      {230, 246, 100, 252}};
  for (const auto& c : cases) {
    auto src = flatPlane<u8>({9, 9}, c.background);
    auto dst = flatPlane<u8>({9, 9}, 0);
    src.at(4, 4) = c.spot;
    sharpenUnsharpMask(nullptr, src, dst, 3, c.amount);
    EXPECT_EQ(dst.at(4, 4), c.sharpened);
    EXPECT_EQ(dst.at(0, 0), c.background);
  }
}

TEST(UnsharpMask, RefusesBadRadii) {
  // A radius above 8, a window as high as the plane, and a negative radius.
  const std::pair<Size, int> cases[] = {{{30, 30}, 9}, {{30, 7}, 3}, {{30, 30}, -1}};
  for (const auto& [size, radius] : cases) {
    auto dst = flatPlane<u8>(size, 5);
    sharpenUnsharpMask(nullptr, flatPlane<u8>(size, 99).view(), dst, radius, 100);
    EXPECT_TRUE(samePlanes(dst, flatPlane<u8>(size, 5)));
  }
}

}  // namespace
}  // namespace lowlux::wicken
