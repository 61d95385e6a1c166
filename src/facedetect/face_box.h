/*
 * Adds to nn::Box the geometry that detection needs, from areas and overlaps to the squares that
 * are reported.
 */
#pragma once

#include <algorithm>
#include <cmath>

#include "lowlux.h"
#include "nn/boxes.h"

namespace lowlux::facedetect {

struct FaceBox : nn::Box {
  static FaceBox of(const FaceRect& rect) {
    return {float(rect.left), float(rect.top), float(rect.right), float(rect.bottom)};
  }

  Point<float> centre() const { return {(left + right) / 2, (top + bottom) / 2}; }
  bool hasArea() const { return width() > 0 && height() > 0; }
  // Without the test, two negative sides would make a positive area. Boxes at 0..10 and 20..30 on
  // both axes share sides of -10, which gives 0 and not 100.
  float area() const { return hasArea() ? width() * height() : 0; }
  bool isFinite() const { return std::isfinite(width()) && std::isfinite(height()); }

  // The square on the longer side, about the same centre.
  FaceBox squared() const {
    const float side = std::max(width(), height());
    return {around(centre(), side, side)};
  }
  FaceRect truncated() const {
    return {truncateTo<i32>(left), truncateTo<i32>(top), truncateTo<i32>(right),
            truncateTo<i32>(bottom)};
  }
};

inline float sharedArea(const FaceBox& a, const FaceBox& b) {
  return FaceBox{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                 std::min(a.bottom, b.bottom)}
      .area();
}

inline float intersectionOverUnion(const FaceBox& a, const FaceBox& b) {
  const float shared = sharedArea(a, b);
  // Two 10 x 10 boxes, one shifted sideways by 5, share 50, which gives 50 / 150. A shared area
  // above 0 also means a divisor above 0.
  return shared > 0 ? shared / (a.area() + b.area() - shared) : 0;
}

}  // namespace lowlux::facedetect
