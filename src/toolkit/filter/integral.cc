#include "toolkit/filter/integral.h"

#include "base/plane_ops.h"

namespace lowlux::toolkit {

ImgStatus ImgIntegral(ConstPlane<u8> src, Plane<u32> integral) {
  return ImgIntegralRect(src, integral, std::nullopt);
}

ImgStatus ImgIntegralRect(ConstPlane<u8> src, Plane<u32> integral, std::optional<Rect> rect) {
  if (anyNull(src, integral)) return ImgErrNull;
  if (!covers(src.size(), {0, 0}) || !holdsIntegralOf(src.size(), integral)) {
    return ImgErrUnsupported;
  }
  fillPlane(integral.crop({0, 0, src.width + 1, src.height + 1}), 0);
  const Rect area = clippedOrWhole(rect, src.size());
  integrate(area, integral, [&](int x, int y) { return src.at(x, y); });
  return ImgOk;
}

}  // namespace lowlux::toolkit
