#pragma once

#include <algorithm>

#include "base/numbers.h"

namespace lowlux {

// A position or a displacement.
template <typename T>
struct Point {
  T x = 0;
  T y = 0;

  friend constexpr Point operator+(Point a, Point b) { return {T(a.x + b.x), T(a.y + b.y)}; }
  friend constexpr Point operator-(Point a, Point b) { return {T(a.x - b.x), T(a.y - b.y)}; }
  friend constexpr Point operator*(Point a, T scale) { return {T(a.x * scale), T(a.y * scale)}; }
  friend constexpr bool operator==(Point, Point) = default;
};
// Compilers before Clang 17 need this to tell the type of Point{1, 2}.
template <typename T>
Point(T, T) -> Point<T>;

struct Size {
  int width = 0;
  int height = 0;

  constexpr i64 area() const { return i64{width} * height; }
  // The size of the next coarser pyramid level.
  constexpr Size halved() const { return {(width + 1) / 2, (height + 1) / 2}; }

  friend constexpr bool operator==(Size, Size) = default;
};

// The indices begin .. end - 1. Aligned to its size, or Clang with libstdc++ would need libatomic
// for std::atomic<Range>.
struct alignas(8) Range {
  int begin = 0;
  int end = 0;

  constexpr int size() const { return end - begin; }

  friend constexpr bool operator==(Range, Range) = default;
};

// Right and bottom are exclusive.
struct Rect {
  int left = 0;
  int top = 0;
  int right = 0;
  int bottom = 0;

  static constexpr Rect of(Size size) { return {0, 0, size.width, size.height}; }
  static constexpr Rect at(Point<int> origin, Size size) {
    return {origin.x, origin.y, origin.x + size.width, origin.y + size.height};
  }

  constexpr int width() const { return right - left; }
  constexpr int height() const { return bottom - top; }
  constexpr Size size() const { return {width(), height()}; }
  constexpr bool empty() const { return right <= left || bottom <= top; }

  // Whether this is a well-formed, possibly empty, rectangle of an image of that size.
  constexpr bool liesIn(Size size) const {
    return 0 <= left && left <= right && right <= size.width &&  //
           0 <= top && top <= bottom && bottom <= size.height;
  }

  constexpr Rect intersected(const Rect& other) const {
    return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
  }

  friend constexpr bool operator==(const Rect&, const Rect&) = default;
};

// Whether both sides of `size` are at least those of `smallest`.
constexpr bool covers(Size size, Size smallest) {
  return size.width >= smallest.width && size.height >= smallest.height;
}

// The part of a rectangle that lies in a plane of that size; empty, and perhaps inverted, if none.
constexpr Rect clippedTo(const Rect& rect, Size size) { return rect.intersected(Rect::of(size)); }

// The square of 2 * radius + 1 pixels a side around `centre`.
constexpr Rect squareAround(Point<int> centre, int radius) {
  return {centre.x - radius, centre.y - radius, centre.x + radius + 1, centre.y + radius + 1};
}

// The pixels at least `margin` from every edge.
constexpr Rect interiorOf(Size size, int margin) {
  return {margin, margin, size.width - margin, size.height - margin};
}

// The Rect of a box whose right and bottom are its last column and row.
constexpr Rect exclusive(const Rect& box) {
  return {box.left, box.top, box.right + 1, box.bottom + 1};
}

}  // namespace lowlux
