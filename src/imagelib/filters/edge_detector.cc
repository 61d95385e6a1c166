#include "imagelib/filters/edge_detector.h"

#include <cmath>

#include "base/map_in_parts.h"
#include "base/owned_plane.h"
#include "imagelib/filters/box_filter.h"
#include "kernels/slopes.h"

namespace lowlux::wicken {
namespace {

constexpr double kMagnitudeDivisor = 1.414;
constexpr float kVertical = 10000;  // the steepness where `gx` is 0
constexpr int kWeakEdgeReach = 2;

// A quarter of the Sobel sums, with y pointing up. Negative ones are raised by 1.
Point<i16> gradientOf(Point<i16> slope) {
  const auto quarter = [](int sum) -> i16 { return sum / 4 + (sum / 4 < 0); };
  return {quarter(slope.x), quarter(-slope.y)};
}

int magnitudeOf(int gx, int gy) {
  return static_cast<int>(std::sqrt(double(gx * gx + gy * gy)) / kMagnitudeDivisor + 0.5);
}

float steepnessOf(int gx, int gy) { return gx != 0 ? std::abs(float(gy) / float(gx)) : kVertical; }

// Clears each magnitude of at least `lowest` that is smaller than the one a step along or against
// the gradient. Such a step ends between a diagonal and a straight neighbour, and finds a value
// between theirs. `gy` points up, and `magnitude` has one more sample on each side than the other
// planes.
void keepRidges(ConstPlane<u8> magnitude, ConstPlane<i16> gx, ConstPlane<i16> gy, Plane<u8> dst,
                int lowest, Range rows) {
  for (int y = rows.begin; y < rows.end; ++y) {
    const u8 *above = magnitude.row(y), *row = magnitude.row(y + 1), *below = magnitude.row(y + 2);
    const i16 *across = gx.row(y), *upward = gy.row(y);
    u8* const out = dst.row(y);
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < dst.width; ++x) {
      const u8 upLeft = above[x], up = above[x + 1], upRight = above[x + 2];
      const u8 left = row[x], centre = row[x + 1], right = row[x + 2];
      const u8 downLeft = below[x], down = below[x + 1], downRight = below[x + 2];

      // For a level or upright gradient either will do, since its diagonals weigh nothing.
      const bool rises = (across[x] > 0) == (upward[x] > 0);
      const float steepness = steepnessOf(across[x], upward[x]);
      const bool steep = steepness > 1;
      const float weight = steep ? 1 / steepness : steepness;
      const auto between = [weight](u8 diagonal, u8 straight) {
        return static_cast<int>(weight * diagonal + (1 - weight) * straight + 0.5f);
      };
      const int onRight = between(rises ? upRight : downRight, steep ? (rises ? up : down) : right);
      const int onLeft = between(rises ? downLeft : upLeft, steep ? (rises ? down : up) : left);
      const bool stays = (centre < lowest) | (centre >= std::max(onLeft, onRight));
      out[x] = stays ? centre : 0;
    }
  }
}

void markEdges(MemoryManager* memory, ConstPlane<u8> ridges, Plane<u8> dst, int high, int low) {
  const auto strong = [high](u8 ridge) { return ridge >= high ? 255 : 0; };
  if (low >= high) return mapSamples(dst, strong, ridges);

  auto nearStrong = mappedPlane<u8>(memory, strong, ridges);
  boxFilterThreshold(memory, nearStrong, nearStrong, kGrownMask, kWeakEdgeReach);
  mapSamples(
      dst, [low](u8 ridge, u8 near) { return ridge >= low ? near : 0; }, ridges, nearStrong);
}

int lowestLevelReaching(double threshold) { return truncateTo<int>(std::ceil(threshold)); }

}  // namespace

void detectEdges(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int smoothingRadius,
                 double high, double low) {
  if (src.empty()) return;
  OwnedPlane<u8> smoothed;
  if (smoothingRadius >= 1) {
    smoothed = clonePlane(memory, src);  // stays as it is where the window does not fit
    boxFilterU8(memory, smoothed, smoothed, smoothingRadius);
    src = smoothed;
  }

  OwnedPlane<i16> gx(memory, src.size()), gy(memory, src.size());
  Sobel::over(src, Rect::of(src.size()), Border::kRepeat, gx.view(), gy.view(), gradientOf);

  OwnedPlane<u8> magnitude(memory, {src.width + 2, src.height + 2});
  const Rect inner = Rect::at({1, 1}, src.size());
  mapInParts(
      magnitude.crop(inner), [](int x, int y) { return magnitudeOf(x, y); }, gx, gy);
  extendPlane(magnitude.view(), inner, Border::kRepeat);

  OwnedPlane<u8> ridges(memory, src.size());
  parallelFor({0, src.height}, partsFor(src.size()), [&](Range rows) {
    keepRidges(magnitude, gx, gy, ridges, lowestLevelReaching(low), rows);
  });
  markEdges(memory, ridges, dst, lowestLevelReaching(high), lowestLevelReaching(low));
}

}  // namespace lowlux::wicken
