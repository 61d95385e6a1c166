#include "toolkit/filter/gaussian.h"

#include <cmath>

#include "base/plane_ops.h"

namespace lowlux::toolkit {
namespace {

constexpr int kRadius = 3;
// By distance from the centre, in 65536ths.
constexpr float kWeights[] = {22452.6328125f, 15551.6923828125f, 5164.23681640625f,
                              825.75360107421875f};

// Sample `index` of a line of `count`, whose neighbours lie `step` apart.
float smoothed(const float* centre, std::ptrdiff_t step, int index, int count) {
  if (index < kRadius || index >= count - kRadius) return *centre;
  const auto pairAt = [=](int distance) {
    return centre[-distance * step] + centre[distance * step];
  };
  float sum = std::fma(*centre, kWeights[0], pairAt(1) * kWeights[1]);
  sum = std::fma(pairAt(2), kWeights[2], sum);
  return std::fma(pairAt(3), kWeights[3], sum) * 0x1p-16f;
}

constexpr auto binomial = [](int a, int b, int c, int d, int e) {
  return static_cast<u8>((a + 4 * b + 6 * c + 4 * d + e + 8) >> 4);
};

void reduceRow(const u8* in, u8* out, int width) {
  for (int x = 0; x < width; ++x) {
    const auto tap = [=](int offset) { return in[std::clamp(2 * x + offset, 0, 2 * (width - 1))]; };
    out[x] = binomial(tap(-2), tap(-1), tap(0), tap(1), tap(2));
  }
}

}  // namespace

ImgStatus ImgGaussian7x7F32(ConstPlane<float> src, Plane<float> dst, Plane<float> work) {
  if (const ImgStatus failure = checkPlanes({6, 6}, src, dst, work)) return failure;
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x)
      work.at(x, y) = smoothed(&src.at(x, y), src.pitch, y, src.height);
  }
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x) dst.at(x, y) = smoothed(&work.at(x, y), 1, x, src.width);
  }
  return ImgOk;
}

ImgStatus ImgPyramidDown(Scratch work, ConstPlane<u8> src, Plane<u8> dst) {
  constexpr int kRows = 5;
  if (anyNull(src, dst)) return ImgErrNull;
  if (const ImgStatus failure = checkScratch(work, i64{kRows} * dst.width)) return failure;
  if (!covers(src.size(), {5, 5}) || dst.size() != src.size().halved()) return ImgErrUnsupported;

  const Plane<u8> ring{work.data(), dst.width, kRows, dst.width};
  const int last = 2 * (dst.height - 1);
  int reduced = 0;
  for (int y = 0; y < dst.height; ++y) {
    for (; reduced <= std::min(2 * y + 2, last); ++reduced) {
      reduceRow(src.row(reduced), ring.row(reduced % kRows), dst.width);
    }
    const auto tap = [&](int offset) {
      return ring.row(std::min(std::abs(2 * y + offset), last) % kRows);
    };
    mapRow(dst.row(y), dst.width, binomial, tap(-2), tap(-1), tap(0), tap(1), tap(2));
  }
  return ImgOk;
}

}  // namespace lowlux::toolkit
