/*
 * Compares matchChromaToLuma with a direct form that goes through RGB for one pixel at a time,
 * over each pairing of own and fused luma.
 */
#include "pipelines/chroma/chroma_matching.h"

#include "kernels/colour.h"
#include "support/planes.h"

namespace lowlux {
namespace {

using namespace test;

Yuv obviousMatch(Yuv own, int fused, Brightening brightening) {
  // Black has no colour to scale and would divide by zero, so it gets the neutral chroma, 128 *
  // 16.
  if (own.y == 0) return {0, 2048, 2048};
  const int rise = fused - own.y;
  // The share of scaling against adding an offset. It grows with the rise in luma and is full from
  // 20 levels on; darkening uses the offset alone.
  const float t = brightening == Brightening::kOffset || rise < 0 ? 0
                  : rise > 20                                     ? 1
                                                                  : rise * 0.05f;
  const auto move = [&](int c) {
    // The factor 16 lifts the 8-bit rise to 12 bits. For luma 100 raised to 110, t is 0.5, and a
    // channel of 800 gains half of 160 and half of 80: 920.
    const float sum = (1 - t) * rise * 16 + t * (static_cast<float>(fused * c) / own.y - c) + c;
    return std::clamp(static_cast<int>(sum + 0.5), 0, 4095);
  };
  const Rgb rgb = yuvToRgb12(own.y, own.u, own.v);
  return rgbToYuv12(move(rgb.r), move(rgb.g), move(rgb.b));
}

TEST(MatchChromaToLuma, EqualsTheObviousFormForEveryPairOfLumas) {
  // Columns stand for the frame's own luma and rows for the fused one. The three columns beyond
  // 256 leave a width that no vector length divides.
  constexpr Size kSize{259, 256};
  ReducedFrame frame;
  frame.luma = drawPlane<u8>(kSize, [](int x, int) { return x; });
  frame.u = randomPlane<u8>(kSize, 0, 255, 1, 5);
  frame.v = randomPlane<u8>(kSize, 0, 255, 2, 0);
  const auto fused = drawPlane<u8>(kSize, [](int, int y) { return y; });
  for (const Brightening brightening : {Brightening::kOffset, Brightening::kScale}) {
    const auto expected = [&](int x, int y) {
      const Yuv own{frame.luma.at(x, y), frame.u.at(x, y), frame.v.at(x, y)};
      return obviousMatch(own, fused.at(x, y), brightening);
    };
    OwnedPlane<i16> u(nullptr, kSize), v(nullptr, kSize);
    matchChromaToLuma(frame, fused, u, v, brightening);
    EXPECT_TRUE(
        samePlanes(u, drawPlane<i16>(kSize, [&](int x, int y) { return expected(x, y).u; })));
    EXPECT_TRUE(
        samePlanes(v, drawPlane<i16>(kSize, [&](int x, int y) { return expected(x, y).v; })));
  }
}

}  // namespace
}  // namespace lowlux
