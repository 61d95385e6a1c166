#pragma once

#include <algorithm>
#include <cmath>

#include "base/geometry.h"
#include "lowlux.h"

namespace lowlux::facedetect {

// A rectangle in floats, from its top left to its bottom right corner.
struct FaceBox {
  float x0 = 0;
  float y0 = 0;
  float x1 = 0;
  float y1 = 0;

  static FaceBox of(const FaceRect& rect) {
    return {float(rect.left), float(rect.top), float(rect.right), float(rect.bottom)};
  }
  static FaceBox around(Point<float> centre, float width, float height) {
    return {centre.x - width / 2, centre.y - height / 2, centre.x + width / 2,
            centre.y + height / 2};
  }

  float width() const { return x1 - x0; }
  float height() const { return y1 - y0; }
  Point<float> centre() const { return {(x0 + x1) / 2, (y0 + y1) / 2}; }
  bool hasArea() const { return width() > 0 && height() > 0; }
  float area() const { return hasArea() ? width() * height() : 0; }
  bool isFinite() const { return std::isfinite(width()) && std::isfinite(height()); }

  // The square on the longer side, about the same centre.
  FaceBox squared() const {
    const float side = std::max(width(), height());
    return around(centre(), side, side);
  }
  FaceRect truncated() const {
    return {truncateTo<i32>(x0), truncateTo<i32>(y0), truncateTo<i32>(x1), truncateTo<i32>(y1)};
  }

  friend bool operator==(const FaceBox&, const FaceBox&) = default;
};

inline float sharedArea(const FaceBox& a, const FaceBox& b) {
  return FaceBox{std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1),
                 std::min(a.y1, b.y1)}
      .area();
}

inline float intersectionOverUnion(const FaceBox& a, const FaceBox& b) {
  const float shared = sharedArea(a, b);
  return shared > 0 ? shared / (a.area() + b.area() - shared) : 0;
}

}  // namespace lowlux::facedetect
