// Bilinear warps with positions in 2048ths of a pixel. They truncate. What maps outside the source
// is 0, chroma too; a matrix that is singular or not finite maps everything to the first pixel.
// All sides are at least 5 pixels.
#pragma once

#include <array>

#include "toolkit/status.h"

namespace lowlux::toolkit {

// Takes (x, y) of the source to (m0 x + m1 y + m2, m3 x + m4 y + m5) of the destination.
using AffineMatrix = std::array<float, 6>;

ImgStatus ImgWarpAffineU8(ConstPlane<u8> src, Plane<u8> dst, const AffineMatrix& matrix);
// Four bytes a pixel.
ImgStatus ImgWarpAffine32(ConstPlane<u8> src, Plane<u8> dst, const AffineMatrix& matrix);

// 4:2:0 as luma and pairs, or as Y, U and V. Chroma is sampled with the weights of its first pixel.
ImgStatus ImgWarpAffineSemiPlanar(const std::array<ConstPlane<u8>, 2>& src,
                                  const std::array<Plane<u8>, 2>& dst, const AffineMatrix& matrix);
ImgStatus ImgWarpAffinePlanar(const std::array<ConstPlane<u8>, 3>& src,
                              const std::array<Plane<u8>, 3>& dst, const AffineMatrix& matrix);

}  // namespace lowlux::toolkit
