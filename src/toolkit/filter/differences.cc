#include "toolkit/filter/differences.h"

#include "base/plane_ops.h"

namespace lowlux::toolkit {

ImgStatus ImgAbsDiff(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> dst) {
  const ImgStatus status = checkPlanes({0, 0}, a, b, dst);
  if (status == ImgOk) mapSamples(dst, absoluteDifference, a, b);
  return status;
}

ImgStatus ImgMinAbsDiff3(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u8> c, Plane<u8> dst) {
  const auto nearer = [](u8 own, u8 first, u8 second) {
    return std::min(absoluteDifference(own, first), absoluteDifference(own, second));
  };
  const ImgStatus status = checkPlanes({1, 1}, a, b, c, dst);
  if (status == ImgOk) mapSamples(dst, nearer, a, b, c);
  return status;
}

ImgStatus ImgMinAbsDiff3Rect(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u8> c, Plane<u8> dst,
                             std::optional<Rect> rect) {
  if (const ImgStatus failure = checkPlanes({0, 0}, a, b, c, dst)) return failure;
  fillPlane(dst, 0);
  const Rect area = clippedOrWhole(rect, dst.size());
  if (area.empty()) return ImgOk;
  return ImgMinAbsDiff3(a.crop(area), b.crop(area), c.crop(area), dst.crop(area));
}

ImgStatus ImgDiffGradSums(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u32> gradients,
                          Point<int> weights, GradientSums& sums) {
  GradientSystem system;
  const ImgStatus status = ImgDiffGradSystem(a, b, gradients, weights, system);
  if (status == ImgOk) sums = system;
  return status;
}

ImgStatus ImgDiffGradSystem(ConstPlane<u8> a, ConstPlane<u8> b, ConstPlane<u32> gradients,
                            Point<int> weights, GradientSystem& system) {
  if (anyNull(a, b, gradients)) return ImgErrNull;
  if (!a.empty() && (!covers(b.size(), {a.width + 1, a.height + 1}) ||
                     !covers(gradients.size(), {2 * a.width, a.height}))) {
    return ImgErrUnsupported;
  }
  system = {};
  for (int y = 0; y < a.height; ++y) {
    const auto column = [&](int x) {
      return weights.y * b.at(x, y) + (256 - weights.y) * b.at(x, y + 1);
    };
    for (int x = 0; x < a.width; ++x) {
      const u32 e =
          256 * a.at(x, y) - column(x + 1) - ((column(x) - column(x + 1)) * weights.x >> 8);
      const u32 g0 = gradients.at(2 * x, y);
      const u32 g1 = gradients.at(2 * x + 1, y);
      system.eg0 += e * g0;
      system.eg1 += e * g1;
      system.g00 += g0 * g0;
      system.g01 += g0 * g1;
      system.g11 += g1 * g1;
    }
  }
  return ImgOk;
}

ImgStatus ImgExtractEvenBytes(ConstPlane<u8> src, Plane<u8> dst) {
  if (anyNull(src, dst)) return ImgErrNull;
  if (dst.width < 8 || !covers({src.width / 2, src.height}, dst.size())) return ImgErrUnsupported;
  for (int y = 0; y < dst.height; ++y) {
    for (int x = 0; x < dst.width; ++x) dst.at(x, y) = src.at(2 * x, y);
  }
  return ImgOk;
}

}  // namespace lowlux::toolkit
