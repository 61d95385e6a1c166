/*
 * Averages or tests the samples in a window around each pixel, and approximates a Gaussian by
 * repeated averages. The box entries settle the window, turn away one that does not fit before
 * anything is written, and give mapWindowSums a function that makes a sample from a window's sum.
 * The Gaussian entries choose box sides and run the box entries in place, each pass on the result
 * of the one before.
 */
#include "imagelib/filters/box_filter.h"

#include <array>
#include <cmath>

#include "kernels/window_sums.h"

namespace lowlux::wicken {
namespace {

Window windowOf(int xRadius, int yRadius) { return {xRadius, yRadius < 1 ? xRadius : yRadius}; }

template <typename T>
auto meanOf(Window window) {
  return [mean = BoxMean<T>(window)](auto sum, T) { return mean(sum); };
}

int floatBandHeight(Size size, int parts) {
  constexpr int kBandsPerPart = 3;
  constexpr int kLargePlane = 240'000;
  parts = size.area() < kLargePlane ? 1 : parts < 1 ? kParts : parts;
  // With 4 parts, 1000 rows of a large plane give 250 / 3 = 83 rows a band. If this comes out as
  // 0, one band covers the whole plane.
  const int height = ceilDiv(size.height, parts) / kBandsPerPart;
  return parts == 1 || height == 0 ? size.height : height;
}

// Boxes of two neighbouring odd sides, the narrow ones first, whose variances add up to the
// Gaussian's as nearly as they can.
std::array<int, 4> gaussianBoxSides(int sigma) {
  const double twelveVariances = sigma * 12.0 / 3 * sigma / 3;
  // A box of side w has variance (w * w - 1) / 12, so this is the side that four equal boxes would
  // need, cut to an integer. For sigma 6, twelveVariances is 48 and ideal 3; the sides become 3,
  // 3, 3, 5, and 8 + 8 + 8 + 24 = 48.
  const int ideal = truncateTo<int>(std::sqrt(twelveVariances / 4 + 1));
  const int narrow = roundUp(ideal, 2) - 1;
  const double excess = twelveVariances - 4.0 * narrow * narrow - 16.0 * narrow - 12;
  const int narrowCount = truncateTo<int>(excess / (-4 - 4.0 * narrow) + 0.5);

  std::array<int, 4> sides;
  for (int i = 0; i < 4; ++i) sides[i] = i < narrowCount ? narrow : narrow + 2;
  return sides;
}

void forEachGaussianBox(int sigma, FunctionRef<void(int radius)> filter) {
  for (const int side : gaussianBoxSides(sigma)) {
    // A box of side 1 would change nothing, so a sigma of 0 or 1 leaves the plane as it is.
    if (side >= 3) filter(side / 2);
  }
}

}  // namespace

void boxFilterU8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int xRadius,
                 int yRadius) {
  const Window window = windowOf(xRadius, yRadius);
  if (!checkWindow(window, src.size())) return;
  mapWindowSums(memory, src, dst, window, meanOf<u8>(window));
}

void boxFilterS32(MemoryManager* memory, ConstPlane<i32> src, Plane<i32> dst, int xRadius,
                  int yRadius) {
  const Window window = windowOf(xRadius, yRadius);
  if (!checkWindow(window, src.size())) return;
  mapWindowSums<i32>(memory, src, dst, window, usualBandHeight(src.size()), meanOf<i32>(window));
}

void boxFilterF32(MemoryManager* memory, ConstPlane<float> src, Plane<float> dst, int xRadius,
                  int yRadius, int parts) {
  const Window window = windowOf(xRadius, yRadius);
  if (!checkWindow(window, src.size())) return;
  const int bandHeight = floatBandHeight(src.size(), parts);
  mapWindowSums<float>(memory, src, dst, window, bandHeight, meanOf<float>(window));
}

void gaussianBlurU8(MemoryManager* memory, Plane<u8> plane, int sigma) {
  forEachGaussianBox(sigma, [&](int radius) { boxFilterU8(memory, plane, plane, radius); });
}

void gaussianBlurS32(MemoryManager* memory, Plane<i32> plane, int sigma) {
  forEachGaussianBox(sigma, [&](int radius) { boxFilterS32(memory, plane, plane, radius); });
}

void boxFilterThreshold(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                        ThresholdFill fill, int xRadius, int yRadius) {
  const Window window = windowOf(xRadius, yRadius);
  if (!checkWindow(window, src.size())) return;
  // The samples are unsigned, so a sum is 0 only if the whole window is.
  mapWindowSums(memory, src, dst, window, [any = fill.anySet, none = fill.noneSet](auto sum, u8) {
    return sum != 0 ? any : none;
  });
}

}  // namespace lowlux::wicken
