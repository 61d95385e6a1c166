#include "kernels/gradients.h"

#include "kernels/border.h"

namespace lowlux {

Gradients sobelGradients(MemoryManager* memory, ConstPlane<u8> plane) {
  Gradients gradients{{memory, plane.size()}, {memory, plane.size()}};
  if (plane.empty()) return gradients;

  const int width = plane.width;
  const OwnedPlane<i16> columns(memory, {width + 2, 2});
  i16* const smoothed = columns.row(0) + 1;
  i16* const slope = columns.row(1) + 1;
  for (int y = 0; y < plane.height; ++y) {
    const u8* const above = plane.clampedRow(y - 1);
    const u8* const below = plane.clampedRow(y + 1);
    const auto smooth = [](int a, int b, int c) { return static_cast<i16>(a + 2 * b + c); };
    const auto rise = [](int from, int to) { return static_cast<i16>(to - from); };
    mapRow(smoothed, width, smooth, above, plane.row(y), below);
    mapRow(slope, width, rise, above, below);
    for (i16* const row : {smoothed, slope}) extendRow(row, width, 1, 1, Border::kRepeat);
    const auto gx = [=](int left, int right) { return rise(left, right) >> 3; };
    const auto gy = [=](int left, int mid, int right) { return smooth(left, mid, right) >> 3; };
    mapRow(gradients.x.row(y), width, gx, smoothed - 1, smoothed + 1);
    mapRow(gradients.y.row(y), width, gy, slope - 1, slope, slope + 1);
  }
  return gradients;
}

}  // namespace lowlux
