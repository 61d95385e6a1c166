// Sample-by-sample work on planes of one size. Padding between rows is never touched.
#pragma once

#include <algorithm>
#include <cassert>

#include "base/memory/memory_manager.h"
#include "base/plane.h"

// Stands before a loop and promises that no iteration touches what another one writes. Unlike
// `restrict`, this allows an output to be the very same row as an input. Clang forgets the promise
// for samples that a lambda reads by their index, and then runs such a loop in place without
// vectors: pass the lambda their values.
#if defined(__clang__)
#define LOWLUX_INDEPENDENT_ITERATIONS _Pragma("clang loop vectorize(assume_safety)")
#else
#define LOWLUX_INDEPENDENT_ITERATIONS _Pragma("GCC ivdep")
#endif

namespace lowlux {

template <typename T>
void fillPlane(Plane<T> plane, std::type_identity_t<T> value) {
  for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, value);
}

// Copying a plane onto itself does nothing; otherwise the two must not overlap.
template <typename T>
void copyPlane(ConstPlane<T> src, Plane<T> dst) {
  assert(src.size() == dst.size());
  if (src.data == dst.data || dst.empty()) return;
  for (int y = 0; y < dst.height; ++y) MMemCpy(dst.row(y), src.row(y), dst.width * sizeof(T));
}

// dst[x] = formula(sources[x]...). `dst` may be one of the sources.
template <typename T, typename Formula, typename... Sources>
void mapRow(T* dst, int width, Formula formula, const Sources*... sources) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) dst[x] = static_cast<T>(formula(sources[x]...));
}

// dst(x, y) = formula(sources(x, y)...). `dst` may be one of the sources. The formula must be
// free of side effects; capture its constants by value and the loop vectorises. Sources travel by
// reference, so that a constant owner can be one.
template <typename T, typename Formula, typename... Sources>
void mapSamples(Plane<T> dst, Formula formula, const Plane<Sources>&... sources) {
  assert(((sources.size() == dst.size()) && ...));
  for (int y = 0; y < dst.height; ++y) mapRow(dst.row(y), dst.width, formula, sources.row(y)...);
}

// Calls visit(first(x, y), others(x, y)...) with references to the samples, in reading order.
template <typename Visit, typename First, typename... Others>
void forEachSample(Visit&& visit, Plane<First> first, Plane<Others>... others) {
  assert(((others.size() == first.size()) && ...));
  const auto visitRow = [&visit, width = first.width](auto*... rows) {
    for (int x = 0; x < width; ++x) visit(rows[x]...);
  };
  for (int y = 0; y < first.height; ++y) visitRow(first.row(y), others.row(y)...);
}

}  // namespace lowlux
