/*
 * Resizes a plane by blending the four source samples around each output position, first along the
 * two rows and then between them. Column positions are worked out once and reused for every row.
 * When prefiltering applies, the blending reads a smoothed copy instead of the source.
 */
#include "imagelib/resample/resize_bilinear.h"

#include <algorithm>

#include "imagelib/filters/box_filter.h"

namespace lowlux::wicken {
namespace {

// A position between two neighbouring source samples.
struct Between {
  int first;
  int second;
  float fraction;
};

// Halving 4 samples puts output 0 at 0.5 * 2 - 0.5 = 0.5, midway between samples 0 and 1. Doubling
// 2 samples puts output 0 at -0.25, raised to 0, and output 3 at 1.25, where both neighbours are
// sample 1 and the edge repeats.
Between positionOf(int i, int dstCount, int srcCount) {
  const float scale = float(srcCount) / float(dstCount);
  const float position = std::max(float((i + 0.5) * scale - 0.5), 0.0f);
  const int first = std::min(truncateTo<int>(position), srcCount - 1);
  return {first, std::min(first + 1, srcCount - 1), position - float(first)};
}

float blend(float first, float second, float fraction) {
  return (1 - fraction) * first + fraction * second;
}

void interpolate(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  Buffer<Between> columns(memory, dst.width);
  for (int x = 0; x < dst.width; ++x) columns[x] = positionOf(x, dst.width, src.width);

  for (int y = 0; y < dst.height; ++y) {
    const Between row = positionOf(y, dst.height, src.height);
    const u8* above = src.row(row.first);
    const u8* below = src.row(row.second);
    const auto sample = [=](const Between& x) {
      const float top = blend(above[x.first], above[x.second], x.fraction);
      const float bottom = blend(below[x.first], below[x.second], x.fraction);
      // Adding a half makes the truncation round to nearest: 10.75 becomes 11.25 and gives 11.
      return truncateTo<u8>(blend(top, bottom, row.fraction) + 0.5f);
    };
    mapRow(dst.row(y), dst.width, sample, columns.data());
  }
}

}  // namespace

void resizeBilinearU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, bool prefilter) {
  if (prefilter && src.width > dst.width && src.height > dst.height) {
    // The filter works in place on a copy, so the caller's source stays unchanged.
    OwnedPlane<u8> smoothed = clonePlane(memory, src);
    boxFilterU8(memory, smoothed, smoothed, 1, 1);
    interpolate(memory, smoothed, dst);
  } else {
    interpolate(memory, src, dst);
  }
}

OwnedPlane<u8> resizeBilinearU8(MemoryManager* memory, ConstPlane<u8> src, Size size,
                                bool prefilter) {
  OwnedPlane<u8> dst(memory, size);
  resizeBilinearU8(memory, src, dst, prefilter);
  return dst;
}

}  // namespace lowlux::wicken
