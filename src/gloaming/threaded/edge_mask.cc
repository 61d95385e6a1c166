#include "gloaming/threaded/edge_mask.h"

#include <array>
#include <cmath>

#include "gloaming/denoise/filters/local_filters.h"

namespace lowlux::gloaming {
namespace {

void sobel(ConstPlane<u8> src, Plane<i16> gradient, Point<int> along) {
  const Point across{along.y, along.x};
  const auto sample = [&](Point<int> p) { return src.clampedAt(p.x, p.y); };
  const auto rise = [&](Point<int> p) { return sample(p + along) - sample(p - along); };
  for (Point<int> p; p.y < src.height; ++p.y) {
    for (p.x = 0; p.x < src.width; ++p.x) {
      gradient.at(p.x, p.y) = static_cast<i16>(rise(p - across) + 2 * rise(p) + rise(p + across));
    }
  }
}

// The step through single precision lifts what lies just below an integer onto it.
u8 roundedByte(double value) { return truncateTo<u8>(static_cast<float>(value + 0.5)); }

}  // namespace

Result EdgeMaskStage(const StageOptions&, MemoryManager* memory, ThreadPool* pool,
                     ConstPlane<u8> src, Plane<u8> mask, int threshold) {
  if (std::min(src.width, src.height) < 3) {
    fillPlane(mask, 0);
    return kOk;
  }
  return reportingOutOfMemory([&] {
    const OwnedPlane<u8> work(memory, src.size());
    const OwnedPlane<i16> gx(memory, src.size()), gy(memory, src.size());
    if (const Result failure = Filter3x3Parallel(memory, pool, src, work)) return failure;
    SobelX8(work, gx);
    SobelY8(work, gy);
    GradientMagnitude8(gx, gy, work);
    if (const Result failure = Filter3x3Parallel(memory, pool, work, mask)) return failure;
    LinearStretch8(mask, mask, {threshold / 8, 0}, {threshold, 255});
    return kOk;
  });
}

void SobelX8(ConstPlane<u8> src, Plane<i16> gradient) { sobel(src, gradient, {1, 0}); }

void SobelY8(ConstPlane<u8> src, Plane<i16> gradient) { sobel(src, gradient, {0, 1}); }

void GradientMagnitude8(ConstPlane<i16> gx, ConstPlane<i16> gy, Plane<u8> dst) {
  mapSamples(
      dst, [](double x, double y) { return roundedByte(std::sqrt(x * x + y * y)); }, gx, gy);
}

void LinearStretch8(ConstPlane<u8> src, Plane<u8> dst, Point<int> low, Point<int> high) {
  if (!src.data || !dst.data) return;
  const double run = static_cast<double>(high.x) - low.x;
  const double rise = static_cast<double>(high.y) - low.y;
  std::array<u8, 256> table;
  for (int value = 0; value < 256; ++value) {
    table[value] = roundedByte((static_cast<double>(value) - low.x) / run * rise + low.y);
  }
  mapSamples(
      dst, [&](u8 value) { return table[value]; }, src);
}

}  // namespace lowlux::gloaming
