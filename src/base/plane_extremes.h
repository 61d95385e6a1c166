#pragma once

#include <algorithm>
#include <numeric>
#include <type_traits>
#include <vector>

#include "base/plane_ops.h"

namespace lowlux {

// Folds a plane that is not empty with `pick`, column by column first: that vectorises for floats.
template <typename T, typename Pick>
std::remove_const_t<T> pickSample(Plane<T> plane, Pick pick) {
  std::vector<std::remove_const_t<T>> columns(plane.row(0), plane.row(0) + plane.width);
  for (int y = 1; y < plane.height; ++y) {
    mapRow(columns.data(), plane.width, pick, columns.data(), plane.row(y));
  }
  return std::accumulate(columns.begin(), columns.end(), columns.front(), pick);
}

template <typename T>
auto lowestSample(const Plane<T>& plane) {
  return pickSample(plane, [](T a, T b) { return std::min(a, b); });
}

template <typename T>
auto highestSample(const Plane<T>& plane) {
  return pickSample(plane, [](T a, T b) { return std::max(a, b); });
}

}  // namespace lowlux
