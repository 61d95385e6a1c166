#pragma once

#include <utility>

#include "base/memory/buffer.h"
#include "base/plane.h"
#include "base/plane_ops.h"

namespace lowlux {

// A plane together with its memory; passed as a Plane, it is a view of itself. Rows are packed.
// Constructors throw std::bad_alloc. Assigning {} returns the memory. The samples of a constant one
// can only be read, except through `data`, which image records take, and through a reference to its
// base class.
template <typename T>
class OwnedPlane : public Plane<T> {
 public:
  OwnedPlane() = default;
  // The samples are not cleared.
  OwnedPlane(MemoryManager* memory, Size size) : samples_(memory, size.area()) {
    Plane<T>::operator=({samples_.data(), size.width, size.height, size.width});
  }
  OwnedPlane(MemoryManager* memory, Size size, T value) : OwnedPlane(memory, size) {
    fillPlane(view(), value);
  }

  OwnedPlane(OwnedPlane&& other) noexcept { *this = std::move(other); }
  OwnedPlane& operator=(OwnedPlane&& other) noexcept {
    Plane<T>::operator=(std::exchange<Plane<T>>(other, {}));
    samples_ = std::move(other.samples_);
    return *this;
  }

  // A temporary owner does not convert to a Plane, since the view could outlive it. Call this where
  // the view ends with the statement, as an argument does.
  Plane<T> view() { return *this; }
  Plane<const T> view() const { return *this; }

  T* row(int y) { return view().row(y); }
  const T* row(int y) const { return view().row(y); }
  T& at(int x, int y) { return view().at(x, y); }
  const T& at(int x, int y) const { return view().at(x, y); }
  const T* clampedRow(int y) const { return view().clampedRow(y); }
  const T& clampedAt(int x, int y) const { return view().clampedAt(x, y); }
  Plane<T> crop(const Rect& rect) & { return view().crop(rect); }
  Plane<const T> crop(const Rect& rect) const& { return view().crop(rect); }
  Plane<T> rows(Range range) & { return view().rows(range); }
  Plane<const T> rows(Range range) const& { return view().rows(range); }
  void crop(const Rect&) const&& = delete;
  void rows(Range) const&& = delete;

 private:
  Buffer<T> samples_;
};

template <typename T>
OwnedPlane<std::remove_const_t<T>> clonePlane(MemoryManager* memory, const Plane<T>& src) {
  OwnedPlane<std::remove_const_t<T>> copy(memory, src.size());
  copyPlane(src, copy);
  return copy;
}

// A new plane of the samples formula(first(x, y), others(x, y)...); see mapSamples.
template <typename T, typename Formula, typename First, typename... Others>
OwnedPlane<T> mappedPlane(MemoryManager* memory, Formula formula, const Plane<First>& first,
                          const Plane<Others>&... others) {
  OwnedPlane<T> result(memory, first.size());
  mapSamples(result, formula, first, others...);
  return result;
}

}  // namespace lowlux
