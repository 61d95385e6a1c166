/*
 * Times the warp of a full-size NV21 image under a small and a larger turn, each beside OpenCV's
 * perspective warp with the same mapping.
 */
#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>

#include "core/motion/warp.h"
#include "harness.h"

namespace lowlux::bench {

// We warp the chroma too; OpenCV is given the luma alone.
BENCHMARK(warpImage) {
  Image src = wicken::imageCreate(memory(), kFullSize, kNv21).value();
  Image dst = wicken::imageCreate(memory(), kFullSize, kNv21).value();
  copyPlane(photoPlane(kFullSize).view(), lumaOf(src.record));
  fillPlane(chromaOf(src.record), 128);

  for (const auto& [name, degrees] :
       {std::pair{"warpImage NV21, 0.2 degrees", 0.2}, {"warpImage NV21, 2 degrees", 2.0}}) {
    const double angle = degrees * std::numbers::pi / 180;
    const MotionModel m{{std::cos(angle), -std::sin(angle), std::sin(angle), std::cos(angle)},
                        {21.3, -13.6},
                        {2e-7, -1e-7}};
    // The same model in OpenCV's row order: A beside t, and p negated in the last row, so that the
    // divisor is 1 - p[0] * x - p[1] * y. WARP_INVERSE_MAP makes it lead from an output pixel to
    // its source.
    const cv::Matx33d matrix(m.A[0], m.A[1], m.t[0], m.A[2], m.A[3], m.t[1], -m.p[0], -m.p[1], 1);
    cv::Mat out = asMat(lumaOf(dst.record));
    const auto theirs = [&] {
      cv::warpPerspective(asMat(lumaOf(src.record)), out, matrix, out.size(),
                          cv::INTER_LINEAR | cv::WARP_INVERSE_MAP);
    };
    report(measure(name, [&] { warpImage(src.record, dst.record, m); }),
           measure("warpPerspective", theirs), 1);
  }
}

}  // namespace lowlux::bench
