#include "imagelib/filters/edge_detector.h"

#include <cmath>

#include "base/map_in_parts.h"
#include "base/owned_plane.h"
#include "imagelib/filters/box_filter.h"
#include "kernels/slopes.h"

namespace lowlux::wicken {
namespace {

constexpr double kMagnitudeDivisor = 1.414;
constexpr float kVerticalSlope = 10000;
constexpr int kWeakEdgeReach = 2;

// A plane inside a frame one sample wide, so that its neighbours in any direction are a plane too.
class FramedPlane {
 public:
  FramedPlane(MemoryManager* memory, Size size)
      : size_(size), whole_(memory, {size.width + 2, size.height + 2}) {}

  Plane<u8> inside() { return whole_.crop(Rect::at({1, 1}, size_)); }
  Plane<const u8> shifted(int dx, int dy) const {
    return {&whole_.at(1 + dx, 1 + dy), size_.width, size_.height, whole_.pitch};
  }

  void repeatEdges() {
    for (int y = 1; y <= size_.height; ++y) {
      whole_.at(0, y) = whole_.at(1, y);
      whole_.at(size_.width + 1, y) = whole_.at(size_.width, y);
    }
    std::copy_n(whole_.row(1), whole_.width, whole_.row(0));
    std::copy_n(whole_.row(size_.height), whole_.width, whole_.row(size_.height + 1));
  }

 private:
  Size size_;
  OwnedPlane<u8> whole_;
};

// A quarter of the Sobel sums, with y pointing up. Negative ones are raised by 1.
Point<i16> gradientOf(Point<i16> slope) {
  const auto quarter = [](int sum) -> i16 { return sum / 4 + (sum / 4 < 0); };
  return {quarter(slope.x), quarter(-slope.y)};
}

int magnitudeOf(int gx, int gy) {
  return static_cast<int>(std::sqrt(double(gx * gx + gy * gy)) / kMagnitudeDivisor + 0.5);
}

float slopeOf(float gx, float gy) {
  return gx != 0 ? gy / gx : gy > 0 ? kVerticalSlope : -kVerticalSlope;
}

// Clears each magnitude from `lowest` up that is below the one a step along or against the
// gradient. That step ends between a diagonal and a straight neighbour; `gy` points up.
void keepRidges(const FramedPlane& magnitude, ConstPlane<i16> gx, ConstPlane<i16> gy, Plane<u8> dst,
                int lowest) {
  const auto ridge = [lowest](float slopeX, float slopeY, u8 upLeft, u8 up, u8 upRight, u8 left,
                              u8 centre, u8 right, u8 downLeft, u8 down, u8 downRight) {
    const float slope = slopeOf(slopeX, slopeY);
    const bool rises = slope >= 0;
    const bool steep = std::abs(slope) > 1;
    const float weight = steep ? 1 / std::abs(slope) : std::abs(slope);
    const auto between = [weight](u8 diagonal, u8 straight) {
      return static_cast<int>(weight * diagonal + (1 - weight) * straight + 0.5f);
    };
    const int onRight = between(rises ? upRight : downRight, steep ? (rises ? up : down) : right);
    const int onLeft = between(rises ? downLeft : upLeft, steep ? (rises ? down : up) : left);
    return centre >= lowest && centre < std::max(onLeft, onRight) ? 0 : centre;
  };
  const auto at = [&](int dx, int dy) { return magnitude.shifted(dx, dy); };
  mapInParts(dst, ridge, gx, gy, at(-1, -1), at(0, -1), at(1, -1), at(-1, 0), at(0, 0), at(1, 0),
             at(-1, 1), at(0, 1), at(1, 1));
}

void markEdges(MemoryManager* memory, Plane<u8> ridges, int high, int low) {
  const auto strong = [high](u8 ridge) { return ridge >= high ? 255 : 0; };
  if (low >= high) return mapSamples(ridges, strong, ridges);

  auto nearStrong = mappedPlane<u8>(memory, strong, ridges);
  boxFilterThreshold(memory, nearStrong, nearStrong, kGrownMask, kWeakEdgeReach);
  mapSamples(
      ridges, [low](u8 ridge, u8 near) { return ridge >= low ? near : 0; }, ridges, nearStrong);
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

  FramedPlane magnitude(memory, src.size());
  mapInParts(
      magnitude.inside(), [](int x, int y) { return magnitudeOf(x, y); }, gx, gy);
  magnitude.repeatEdges();

  OwnedPlane<u8> ridges(memory, src.size());
  keepRidges(magnitude, gx, gy, ridges, lowestLevelReaching(low));
  markEdges(memory, ridges, lowestLevelReaching(high), lowestLevelReaching(low));
  copyPlane(ridges, dst);
}

}  // namespace lowlux::wicken
