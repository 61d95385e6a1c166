// What comparing and registering two pictures needs. Planes are of one size unless said otherwise.
#pragma once

#include <optional>

#include "toolkit/status.h"

namespace lowlux::toolkit {

// |a - b|
ImgStatus ImgAbsDiff(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> dst);

// min(|a - b|, |a - c|); the second is 0 outside the rectangle.
ImgStatus ImgMinAbsDiff3(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u8> c, Plane<u8> dst);
ImgStatus ImgMinAbsDiff3Rect(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u8> c, Plane<u8> dst,
                             std::optional<Rect> rect);

// Sums of products over the pixels of `a`, modulo 2^32. A field is named after its two factors: the
// gradients g0 and g1, and the difference e.
struct GradientSums {
  u32 eg0 = 0;
  u32 eg1 = 0;
};
struct GradientSystem : GradientSums {
  u32 g00 = 0;
  u32 g01 = 0;
  u32 g11 = 0;
};

// e, in 256ths, is `a` less `b` interpolated: `weights`, 0 to 256, are those of b's left column and
// upper row, so `b` is a sample wider and higher. `gradients` has a pair for each pixel.
ImgStatus ImgDiffGradSums(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u32> gradients,
                          Point<int> weights, GradientSums& sums);
ImgStatus ImgDiffGradSystem(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u32> gradients,
                            Point<int> weights, GradientSystem& system);

// Every other byte, such as the luma of YUYV. The destination is at least 8 wide.
ImgStatus ImgExtractEvenBytes(ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux::toolkit
