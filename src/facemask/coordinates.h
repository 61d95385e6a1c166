// The integer geometry that the room's operations are written in. Divisions truncate toward zero.
#pragma once

#include <algorithm>

#include "base/orientation.h"
#include "facemask/fast_math.h"
#include "facemask/records.h"

namespace lowlux::facemask {

constexpr i64 square(i64 value) { return value * value; }
constexpr bool within(i64 value, i64 low, i64 high) { return low <= value && value <= high; }

// Into 0 .. count - 1; 0 when there is nothing to index.
constexpr int clampIndex(i64 index, int count) {
  return static_cast<int>(std::max<i64>(std::min<i64>(index, count - 1), 0));
}
// Into 0 .. count.
constexpr int clampEnd(i64 end, int count) { return clampIndex(end, count + 1); }

constexpr MaskPoint clampedInto(MaskPoint point, Size size) {
  return {clampIndex(point.x, size.width), clampIndex(point.y, size.height)};
}
// Both corners become pixels: read with exclusive ends, the last row and column are left out.
constexpr Rect cornersClampedInto(const Rect& rect, Size size) {
  return {clampIndex(rect.left, size.width), clampIndex(rect.top, size.height),
          clampIndex(rect.right, size.width), clampIndex(rect.bottom, size.height)};
}
// The first corner becomes a pixel; the far edges may lie on the plane's.
constexpr Rect clampedInto(const Rect& rect, Size size) {
  return {clampIndex(rect.left, size.width), clampIndex(rect.top, size.height),
          clampEnd(rect.right, size.width), clampEnd(rect.bottom, size.height)};
}

constexpr bool contains(const Rect& rect, MaskPoint point) {
  return rect.left <= point.x && point.x < rect.right && rect.top <= point.y &&
         point.y < rect.bottom;
}
constexpr MaskPoint centreOf(const Rect& rect) {
  return {(rect.left + rect.right) / 2, (rect.top + rect.bottom) / 2};
}

// For a box whose right and bottom are its last column and row: takes the point in.
constexpr Rect widened(const Rect& box, MaskPoint point) {
  return {std::min(box.left, point.x), std::min(box.top, point.y), std::max(box.right, point.x),
          std::max(box.bottom, point.y)};
}
constexpr Rect boxAt(MaskPoint point) { return {point.x, point.y, point.x, point.y}; }
// The inclusive box of at least one point.
constexpr Rect boxOf(std::span<const MaskPoint> points) {
  Rect box = boxAt(points.front());
  for (const MaskPoint point : points) box = widened(box, point);
  return box;
}

constexpr MaskPoint operator/(MaskPoint point, int divisor) {
  return {point.x / divisor, point.y / divisor};
}
constexpr MaskPoint midpoint(MaskPoint a, MaskPoint b) { return (a + b) / 2; }
// offset * numerator / denominator, in 64 bits.
constexpr MaskPoint scaled(MaskPoint offset, i64 numerator, i64 denominator) {
  return {static_cast<i32>(offset.x * numerator / denominator),
          static_cast<i32>(offset.y * numerator / denominator)};
}
// origin + factor * offset, truncated as a whole.
constexpr MaskPoint advanced(MaskPoint origin, double factor, MaskPoint offset) {
  return {truncateTo<i32>(origin.x + factor * offset.x),
          truncateTo<i32>(origin.y + factor * offset.y)};
}
constexpr i64 squaredLength(MaskPoint offset) { return square(offset.x) + square(offset.y); }
// Rounded down.
inline i32 lengthOf(MaskPoint offset) {
  return static_cast<i32>(MaskISqrt(static_cast<u32>(squaredLength(offset))));
}
inline float fineLengthOf(MaskPoint offset) {
  return MaskSqrtF(static_cast<float>(squaredLength(offset)));
}
// For values that are not negative; the half is added in double precision.
constexpr int nearest(float value) { return truncateTo<int>(double{value} + 0.5); }

// The angles at which a chin starts to point right, up and left; past 315 it points down again.
// Steps differ in where they put a face that lies exactly on a diagonal.
struct ChinAngles {
  int right = 46;
  int up = 136;
  int left = 226;
};

constexpr Chin chinOf(int angle, ChinAngles from = {}) {
  if (!within(angle, from.right, 315)) return Chin::kDown;
  return angle < from.up ? Chin::kRight : angle < from.left ? Chin::kUp : Chin::kLeft;
}

// Mirrors the picture so that this chin points down. Mirrored once more, it is as it was.
constexpr MaskPoint mirrored(MaskPoint p, Chin chin) {
  if (chin == Chin::kRight) return {p.y, p.x};
  if (chin == Chin::kUp) return {p.x, -p.y};
  if (chin == Chin::kLeft) return {-p.y, -p.x};
  return p;
}
constexpr Rect mirrored(const Rect& r, Chin chin) {
  if (chin == Chin::kRight) return {r.top, r.left, r.bottom, r.right};
  if (chin == Chin::kUp) return {r.left, -r.bottom, r.right, -r.top};
  if (chin == Chin::kLeft) return {-r.bottom, -r.right, -r.top, -r.left};
  return r;
}

struct MeanPosition {
  Point<i64> sum;
  i64 count = 0;

  void add(MaskPoint point) {
    sum = sum + Point<i64>{point.x, point.y};
    ++count;
  }
  // (0, 0) of no points.
  MaskPoint value() const {
    if (count == 0) return {};
    return {static_cast<i32>(sum.x / count), static_cast<i32>(sum.y / count)};
  }
};

inline constexpr std::array<MaskPoint, 4> kFourNeighbours{{{-1, 0}, {1, 0}, {0, -1}, {0, 1}}};
inline constexpr std::array<MaskPoint, 8> kEightNeighbours{
    {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}}};

template <typename T>
T& at(const Plane<T>& plane, MaskPoint point) {
  return plane.at(point.x, point.y);
}

// Calls visit(point) in reading order. An inverted rectangle has no pixels.
template <typename Visit>
void forEachPixel(const Rect& rect, Visit&& visit) {
  for (int y = rect.top; y < rect.bottom; ++y) {
    for (int x = rect.left; x < rect.right; ++x) visit(MaskPoint{x, y});
  }
}
template <typename Visit>
void forEachPixel(Size size, Visit&& visit) {
  forEachPixel(Rect::of(size), visit);
}

struct Disc {
  MaskPoint centre;
  int radius = 0;
};

// The same for the pixels of a disc that lie in a plane of that size.
template <typename Visit>
void forEachInDisc(Size size, const Disc& disc, Visit visit) {
  forEachPixel(clippedTo(squareAround(disc.centre, disc.radius), size), [&](MaskPoint pixel) {
    if (squaredLength(pixel - disc.centre) <= square(disc.radius)) visit(pixel);
  });
}

// Whether one of the neighbours, which must all exist, holds another value than the pixel.
inline bool differsFromAny(ConstMask mask, MaskPoint point, std::span<const MaskPoint> neighbours) {
  const auto differs = [&](MaskPoint step) { return at(mask, point + step) != at(mask, point); };
  return std::any_of(neighbours.begin(), neighbours.end(), differs);
}

}  // namespace lowlux::facemask
