#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <type_traits>

#include "base/geometry.h"
#include "base/numbers.h"

namespace lowlux {

template <typename T>
class OwnedPlane;

// A view of rows of samples. It never owns them, and is passed by value.
template <typename T>
struct Plane {
  T* data = nullptr;
  int width = 0;
  int height = 0;
  int pitch = 0;  // in samples

  constexpr Plane() = default;
  constexpr Plane(T* first, int columns, int rowCount, int rowPitch)
      : data(first), width(columns), height(rowCount), pitch(rowPitch) {}
  // A writable plane converts to one that is only read.
  template <typename Writable>
  requires std::is_same_v<const Writable, T>
  constexpr Plane(const Plane<Writable>& plane)
      : Plane(plane.data, plane.width, plane.height, plane.pitch) {}
  // An owner lends its samples: a constant one to be read only, and a temporary one not at all,
  // since the view would outlive them. Give it a name, or see OwnedPlane::view.
  template <std::same_as<OwnedPlane<T>> Owner>
  constexpr Plane(Owner& owner) : Plane(owner.data, owner.width, owner.height, owner.pitch) {}
  template <std::same_as<OwnedPlane<T>> Owner>
  Plane(const Owner&) = delete;
  Plane(const OwnedPlane<std::remove_const_t<T>>&&) = delete;
  template <std::same_as<const OwnedPlane<T>&> Constant>
  void operator=(Constant&&) = delete;
  template <std::same_as<OwnedPlane<std::remove_const_t<T>>> Temporary>
  void operator=(Temporary&&) = delete;

  T* row(int y) const { return data + std::ptrdiff_t{y} * pitch; }
  T& at(int x, int y) const { return row(y)[x]; }
  // Outside the plane, its edge repeats.
  T* clampedRow(int y) const { return row(std::clamp(y, 0, height - 1)); }
  T& clampedAt(int x, int y) const { return clampedRow(y)[std::clamp(x, 0, width - 1)]; }

  Size size() const { return {width, height}; }
  bool empty() const { return width <= 0 || height <= 0; }

  Plane crop(const Rect& rect) const {
    return {row(rect.top) + rect.left, rect.width(), rect.height(), pitch};
  }
  Plane rows(Range range) const { return {row(range.begin), width, range.size(), pitch}; }
};

// A plane that is only read. In a template it takes no part in deducing T, so that a writable
// plane converts to it.
template <typename T>
using ConstPlane = Plane<const std::type_identity_t<T>>;

}  // namespace lowlux
