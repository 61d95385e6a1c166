// The steps of a pyramid in their slow, obvious forms.
#pragma once

#include "support/planes.h"

namespace lowlux::test {

// The last one is large enough to be cut into parts.
inline constexpr Size kAwkwardSizes[] = {{1, 1}, {2, 1},   {1, 6},   {2, 2},    {3, 3},
                                         {7, 4}, {130, 5}, {67, 10}, {601, 403}};

// [1 2 1] inside, two equal taps at an edge; the mean is multiplied by `scale` and rounded.
template <typename Coarse, typename Fine>
OwnedPlane<Coarse> plainReduction(const Plane<Fine>& fine, int scale = 1) {
  const auto tap = [](int centre, int at, int count) {
    return at < 0 || at >= count ? 0 : at == centre && at > 0 && at < count - 1 ? 2 : 1;
  };
  return drawPlane<Coarse>(fine.size().halved(), [&](int x, int y) {
    double sum = 0, total = 0;
    for (int j = 2 * y - 1; j <= 2 * y + 1; ++j) {
      for (int i = 2 * x - 1; i <= 2 * x + 1; ++i) {
        const double weight = tap(2 * x, i, fine.width) * tap(2 * y, j, fine.height);
        if (weight > 0) sum += weight * fine.at(i, j);
        total += weight;
      }
    }
    return std::floor(scale * sum / total + 0.5);
  });
}

template <typename T>
OwnedPlane<T> plainExpansion(ConstPlane<T> coarse, Size size) {
  return drawPlane<T>(size, [&](int x, int y) {
    const int right = std::min((x + 1) / 2, coarse.width - 1);
    const T* upper = coarse.row(y / 2);
    const T* lower = coarse.clampedRow((y + 1) / 2);
    return (upper[x / 2] + upper[right] + lower[x / 2] + lower[right] + 2) >> 2;
  });
}

}  // namespace lowlux::test
