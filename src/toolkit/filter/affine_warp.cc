/*
 * Warps images with a matrix that maps source positions to destination positions. The matrix is
 * inverted once into fixed point; then each destination sample looks up its place in the source
 * and blends the four neighbours there, or becomes 0 if the place is outside. Chroma planes run
 * through the same loop, with positions still counted in full-size pixels, so that one inverse
 * serves all planes.
 */
#include "toolkit/filter/affine_warp.h"

#include <cmath>
#include <optional>
#include <span>

namespace lowlux::toolkit {
namespace {

constexpr int kBits = 11;
constexpr int kOne = 1 << kBits;
constexpr Size kSmallest{5, 5};

// One coordinate in the source, as a function of the destination's pixel.
struct Coordinate {
  i64 perColumn = 0;
  i64 perRow = 0;
  i64 origin = 0;

  // In 64 bits, since a coefficient times a column or row can exceed 32.
  i64 at(int x, int y) const { return origin + y * perRow + x * perColumn; }
};

struct Inverse {
  Coordinate x;
  Coordinate y;
};

Inverse inverseOf(const AffineMatrix& m) {
  // The zero inverse puts each destination pixel on source pixel (0, 0), so the result is one flat
  // colour and not an error. A determinant of 0 ends the same way through the reciprocal of 0.
  if (!std::ranges::all_of(m, [](float value) { return std::isfinite(value); })) return {};
  const float determinant = std::fma(m[0], m[4], -(m[1] * m[3]));
  const double reciprocal = determinant == 0 ? 0 : 1 / double{determinant};
  // For the matrix {2, 0, 10, 0, 2, 0} the x coordinate has perColumn 1024 and origin -10240:
  // column 10 lands on source column 0, and column 11 half way to column 1.
  const auto coordinate = [&](double ofColumn, double ofRow) {
    const float a = static_cast<float>(ofColumn * reciprocal);
    const float b = static_cast<float>(ofRow * reciprocal);
    const auto fixed = [](float value) { return truncateTo<i32>(value * kOne); };
    return Coordinate{fixed(a), fixed(b), fixed(std::fma(-a, m[2], -(m[5] * b)))};
  };
  return {coordinate(m[4], -m[1]), coordinate(-m[3], m[0])};
}

struct Neighbours {
  int first;
  int second;
  int weight;  // of the second

  // Truncates: 100 and 200 with a weight of 512 give 125.
  int mix(int a, int b) const { return (a * (kOne - weight) + b * weight) >> kBits; }
};

// Around a position on an axis of `pixels`, among the `samples` that `step` pixels share each.
std::optional<Neighbours> neighboursOf(i64 position, int pixels, int step, int samples) {
  // Nothing is blended across the border: a position just below 0 is already outside.
  if (position < 0 || position >> kBits >= pixels) return std::nullopt;
  const int first = static_cast<int>(position >> kBits);
  const int second = std::min(first + 1, pixels - 1);
  // With a step of 2, position 4.5 has both neighbours in sample 2, while 5.5 blends samples 2 and
  // 3 equally. The limit matters for odd sizes: pixel 4 of 5 would use sample 2 where the plane
  // may have only two samples.
  return Neighbours{std::min(first / step, samples - 1), std::min(second / step, samples - 1),
                    first == second ? 0 : static_cast<int>(position % kOne)};
}

// A plane with a sample of `bytes` for every `step` x `step` pixels.
void warpPlane(ConstPlane<u8> src, Size srcPixels, Plane<u8> dst, Size dstPixels, int bytes,
               int step, const Inverse& inverse) {
  const int width = std::min(dst.width / bytes, ceilDiv(dstPixels.width, step));
  const int height = std::min(dst.height, ceilDiv(dstPixels.height, step));
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const auto across =
          neighboursOf(inverse.x.at(x * step, y * step), srcPixels.width, step, src.width / bytes);
      const auto down =
          neighboursOf(inverse.y.at(x * step, y * step), srcPixels.height, step, src.height);
      for (int c = 0; c < bytes; ++c) {
        // Must run only when both across and down hold a value, which the condition below ensures.
        const auto along = [&](int row) {
          return across->mix(src.at(across->first * bytes + c, row),
                             src.at(across->second * bytes + c, row));
        };
        dst.at(x * bytes + c, y) =
            across && down ? down->mix(along(down->first), along(down->second)) : 0;
      }
    }
  }
}

// The first plane has pixels of `bytes`; any others are chroma.
ImgStatus warp(std::span<const ConstPlane<u8>> src, std::span<const Plane<u8>> dst, int bytes,
               const AffineMatrix& matrix) {
  const Size from{src[0].width / bytes, src[0].height};
  const Size to{dst[0].width / bytes, dst[0].height};
  // Two planes mean interleaved chroma, with two bytes a sample; three mean a plane for each
  // channel.
  const int chromaBytes = src.size() == 2 ? 2 : 1;
  const auto chromaOf = [&](Size size) {
    return Size{size.width / 2 * chromaBytes, size.height / 2};
  };
  bool fits = covers(from, kSmallest) && covers(to, kSmallest);
  for (std::size_t i = 0; i < src.size(); ++i) {
    // Sizes are only noted in this loop, so a null plane is reported even when an earlier plane is
    // too small.
    if (anyNull(src[i], dst[i])) return ImgErrNull;
    fits &= covers(src[i].size(), chromaOf(from)) && covers(dst[i].size(), chromaOf(to));
  }
  if (!fits) return ImgErrUnsupported;

  const Inverse inverse = inverseOf(matrix);
  for (std::size_t i = 0; i < src.size(); ++i) {
    warpPlane(src[i], from, dst[i], to, i == 0 ? bytes : chromaBytes, i == 0 ? 1 : 2, inverse);
  }
  return ImgOk;
}

}  // namespace

ImgStatus ImgWarpAffineU8(ConstPlane<u8> src, Plane<u8> dst, const AffineMatrix& matrix) {
  return warp({&src, 1}, {&dst, 1}, 1, matrix);
}

// All four bytes are blended alike, and are all 0 outside the source.
ImgStatus ImgWarpAffine32(ConstPlane<u8> src, Plane<u8> dst, const AffineMatrix& matrix) {
  return warp({&src, 1}, {&dst, 1}, 4, matrix);
}

ImgStatus ImgWarpAffineSemiPlanar(const std::array<ConstPlane<u8>, 2>& src,
                                  const std::array<Plane<u8>, 2>& dst, const AffineMatrix& matrix) {
  return warp(src, dst, 1, matrix);
}

ImgStatus ImgWarpAffinePlanar(const std::array<ConstPlane<u8>, 3>& src,
                              const std::array<Plane<u8>, 3>& dst, const AffineMatrix& matrix) {
  return warp(src, dst, 1, matrix);
}

}  // namespace lowlux::toolkit
