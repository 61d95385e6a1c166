#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"

namespace lowlux {

// By value, unlike std::min and std::max, whose references can keep a loop from vectorising.
template <typename T>
constexpr T lesserOf(T a, T b) {
  return a < b ? a : b;
}
template <typename T>
constexpr T greaterOf(T a, T b) {
  return a < b ? b : a;
}

template <typename T>
constexpr T lowestOf(T a, T b, T c) {
  return lesserOf(lesserOf(a, b), c);
}
template <typename T>
constexpr T middleOf(T a, T b, T c) {
  return greaterOf(lesserOf(a, b), lesserOf(greaterOf(a, b), c));
}
template <typename T>
constexpr T highestOf(T a, T b, T c) {
  return greaterOf(greaterOf(a, b), c);
}

// Of three columns of three rows. With each column sorted, it is the middle of three candidates.
template <typename T>
[[gnu::always_inline]] constexpr T medianOfNine(const T* a, const T* b, const T* c, int left, int x,
                                                int right) {
  const auto low = [=](int i) { return lowestOf(a[i], b[i], c[i]); };
  const auto mid = [=](int i) { return middleOf(a[i], b[i], c[i]); };
  const auto high = [=](int i) { return highestOf(a[i], b[i], c[i]); };
  return middleOf(highestOf(low(left), low(x), low(right)), middleOf(mid(left), mid(x), mid(right)),
                  lowestOf(high(left), high(x), high(right)));
}

// The median of each 3 x 3 neighbourhood; the outermost rows and columns are copied. `dst` may be
// `src`.
void medianFilter3x3(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst);

}  // namespace lowlux
