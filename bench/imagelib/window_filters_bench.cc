/*
 * Times filters that look at a window around each pixel, mostly against the OpenCV call with the
 * same window. Small helpers build the row labels and wrap the yardsticks, and the benchmarks loop
 * over sizes and radii. Targets are allocated before the clock starts, and OpenCV writes straight
 * into them because size and type already match.
 */
#include <opencv2/imgproc.hpp>

#include "harness.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/filters/edge_detector.h"
#include "imagelib/filters/unsharp_mask.h"
#include "kernels/min_max_filter.h"

namespace lowlux::bench {
namespace {

constexpr Size kQuarterSize{1000, 750};
constexpr Size kWorkSize{500, 375};

// Radius 5 on the work size gives "boxFilter r5 500x375".
std::string label(const std::string& operation, int radius, Size size) {
  return operation + " r" + std::to_string(radius) + " " + std::to_string(size.width) + "x" +
         std::to_string(size.height);
}

// A radius leaves out the centre pixel, so 1 means 3x3 and 20 means 41x41.
cv::Size square(int radius) { return {2 * radius + 1, 2 * radius + 1}; }

template <typename T>
Timing measureBlur(Plane<T> src, Plane<T> dst, int radius) {
  return measure("cv::blur", [&] {
    cv::blur(asMat(src), asMat(dst), square(radius), {-1, -1}, cv::BORDER_REPLICATE);
  });
}

Timing measureDilate(Plane<u8> src, Plane<u8> dst, int radius) {
  // The kernel is built once, outside the lambda, so its cost is not timed.
  const cv::Mat kernel = cv::getStructuringElement(cv::MORPH_RECT, square(radius));
  return measure("cv::dilate", [&] { cv::dilate(asMat(src), asMat(dst), kernel); });
}

Timing measureBoxFilter(Plane<u8> src, Plane<u8> dst, int radius) {
  return measure(label("boxFilter", radius, src.size()),
                 [&] { wicken::boxFilterU8(memory(), src, dst, radius); });
}

BENCHMARK(boxFilter) {
  for (const Size size : {kFullSize, kWorkSize}) {
    auto src = photoPlane(size);
    OwnedPlane<u8> dst(memory(), size);
    for (const int radius : {1, 5, 20}) {
      report(measureBoxFilter(src, dst, radius), measureBlur(src, dst, radius), 1);
    }
  }
}

BENCHMARK(boxFilterFloat) {
  // The window is 125 pixels wide and high.
  constexpr int kRadius = 62;
  auto src = mappedPlane<float>(memory(), std::identity(), photoPlane(kQuarterSize).view());
  OwnedPlane<float> dst(memory(), src.size());
  report(measure(label("boxFilter float", kRadius, src.size()),
                 [&] { wicken::boxFilterF32(memory(), src, dst, kRadius, kRadius, 1); }),
         measureBlur(src, dst, kRadius));
}

BENCHMARK(boxFilterThreshold) {
  auto src = photoPlane(kWorkSize);
  OwnedPlane<u8> dst(memory(), src.size());
  // The yardstick grows by the full square, 11x11 for radius 5 and 25x25 for radius 12.
  for (const int radius : {5, 12}) {
    report(measure(
               label("boxFilterThreshold", radius, src.size()),
               [&] { wicken::boxFilterThreshold(memory(), src, dst, wicken::kGrownMask, radius); }),
           measureDilate(src, dst, radius));
  }
}

BENCHMARK(minMaxFilter) {
  for (const auto& [size, radius] : {std::pair{kFullSize, 2}, {kQuarterSize, 6}}) {
    auto src = photoPlane(size);
    OwnedPlane<u8> dst(memory(), size);
    // One dilation serves as the yardstick for both filters, since a minimum and a maximum look at
    // the same number of samples.
    const Timing dilate = measureDilate(src, dst, radius);
    for (const auto filter : {minFilterU8, maxFilterU8}) {
      report(measure(label(filter == minFilterU8 ? "minFilterU8" : "maxFilterU8", radius, size),
                     [&, radius = radius] { filter(memory(), src, dst, radius); }),
             dilate, 2);
    }
  }
}

BENCHMARK(unsharpMask) {
  constexpr int kRadius = 3;
  auto src = photoPlane(kFullSize);
  // Sharpening runs in place, so src is copied back before each run; a second run would otherwise
  // sharpen a sharpened picture. The yardstick is the library's own box filter of the same radius,
  // and the goal allows twice its time.
  OwnedPlane<u8> plane(memory(), src.size());
  report(measure(
             label("sharpenUnsharpMask", kRadius, src.size()),
             [&] { wicken::sharpenUnsharpMask(memory(), plane, plane, kRadius, 30); },
             [&] { copyPlane(src, plane); }),
         measureBoxFilter(src, plane, kRadius), 2);
}

BENCHMARK(detectEdges) {
  auto src = photoPlane(kWorkSize);
  OwnedPlane<u8> dst(memory(), src.size());
  report(measure(label("detectEdges", 0, src.size()),
                 [&] { wicken::detectEdges(memory(), src, dst, 0, 2, 2); }),
         measure("cv::Canny", [&] { cv::Canny(asMat(src), asMat(dst), 11, 11, 3, true); }));
}

}  // namespace
}  // namespace lowlux::bench
