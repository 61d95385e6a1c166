/*
 * Turns a byte plane into an edge mask: it smooths, takes both slopes and their length, smooths
 * again and stretches the contrast. `work` first holds the smoothed picture and then the
 * magnitudes, which is possible because both gradients are finished by then.
 */
#include "gloaming/threaded/edge_mask.h"

#include <array>
#include <cmath>

#include "gloaming/denoise/filters/local_filters.h"
#include "kernels/slopes.h"

namespace lowlux::gloaming {
namespace {

// Computes both slopes at each pixel and keeps the one that `component` selects, so a full
// gradient takes two calls.
void sobel(ConstPlane<u8> src, Plane<i16> gradient, i16 Point<i16>::*component) {
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x) {
      const Point<i16> slope = Sobel::of(src.clampedRow(y - 1), src.row(y), src.clampedRow(y + 1),
                                         std::max(x - 1, 0), x, std::min(x + 1, src.width - 1));
      gradient.at(x, y) = slope.*component;
    }
  }
}

// The step through single precision lifts what lies just below an integer onto it.
u8 roundedByte(double value) { return truncateTo<u8>(static_cast<float>(value + 0.5)); }

}  // namespace

Result EdgeMaskStage(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> mask, int threshold) {
  if (std::min(src.width, src.height) < 3) {
    fillPlane(mask, 0);
    return kOk;
  }
  return reportingOutOfMemory([&] {
    OwnedPlane<u8> work(memory, src.size());
    OwnedPlane<i16> gx(memory, src.size()), gy(memory, src.size());
    if (const Result failure = Filter3x3Parallel(memory, src, work)) return failure;
    SobelX8(work, gx);
    SobelY8(work, gy);
    GradientMagnitude8(gx, gy, work);
    if (const Result failure = Filter3x3Parallel(memory, work, mask)) return failure;
    // With a threshold of 200 the ramp runs from 25 to 200, and a value of 100 becomes 75 / 175 *
    // 255, rounded to 109.
    LinearStretch8(mask, mask, {threshold / 8, 0}, {threshold, 255});
    return kOk;
  });
}

void SobelX8(ConstPlane<u8> src, Plane<i16> gradient) { sobel(src, gradient, &Point<i16>::x); }

void SobelY8(ConstPlane<u8> src, Plane<i16> gradient) { sobel(src, gradient, &Point<i16>::y); }

void GradientMagnitude8(ConstPlane<i16> gx, ConstPlane<i16> gy, Plane<u8> dst) {
  mapSamples(
      dst, [](double x, double y) { return roundedByte(std::sqrt(x * x + y * y)); }, gx, gy);
}

void LinearStretch8(ConstPlane<u8> src, Plane<u8> dst, Point<int> low, Point<int> high) {
  if (!src.data || !dst.data) return;
  const double run = static_cast<double>(high.x) - low.x;
  const double rise = static_cast<double>(high.y) - low.y;
  // A byte has 256 values, so the division runs once for each of them and not for each sample.
  std::array<u8, 256> table;
  for (int value = 0; value < 256; ++value) {
    // With equal inputs and a positive rise, the quotient is minus infinity below the input, NaN
    // at it and infinity above. The conversion has to turn these into 0, 0 and 255.
    table[value] = roundedByte((static_cast<double>(value) - low.x) / run * rise + low.y);
  }
  mapSamples(
      dst, [&](u8 value) { return table[value]; }, src);
}

}  // namespace lowlux::gloaming
