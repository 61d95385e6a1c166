/*
 * Times the scaling of photo-like planes against cv::resize. Sources and targets are built first,
 * each job goes to measure as a lambda, and report prints the ratio. Matrices are only headers
 * over the planes, so both sides work on the same memory.
 */
#include <opencv2/imgproc.hpp>

#include "harness.h"
#include "imagelib/resample/crop_and_scale.h"
#include "imagelib/resample/resize_bilinear.h"
#include "threadpool/plane_resize.h"

namespace lowlux::bench {
namespace {

Image photoNv21(u32 seed) {
  Image image = *wicken::imageCreate(memory(), kFullSize, kNv21);
  // Plane 1 gets the next seed, so photoNv21(1) uses seeds 1 and 2, and photoNv21(3) uses 3 and 4.
  for (int index = 0; index < 2; ++index) {
    const Plane<u8> plane = planeOf(image.record, index);
    copyPlane(photoPlane(plane.size(), seed + index).view(), plane);
  }
  return image;
}

// The size and type of dst already fit the result, so cv::resize fills the caller's samples
// instead of allocating a new matrix.
void resizeInto(const cv::Mat& src, cv::Mat dst, int interpolation) {
  cv::resize(src, dst, dst.size(), 0, 0, interpolation);
}

// We always do both planes: luma cubic, chroma by the nearest pair. OpenCV is measured on luma
// alone, which is the stricter yardstick, and on the same work.
BENCHMARK(resizeCropAndScale) {
  Image src = photoNv21(1);
  Image dst = photoNv21(3);
  Rect rect{8, 8, 3992, 2992};
  const Timing ours = measure("cropAndScale NV21", [&] {
    static_cast<void>(wicken::cropAndScale(memory(), src.record, dst.record, rect));
  });

  const auto luma = [&] {
    resizeInto(asMat(lumaOf(src.record).crop(rect)), asMat(lumaOf(dst.record)), cv::INTER_CUBIC);
  };
  const auto both = [&] {
    // Pairs lie half as densely both ways, so the edges become 4, 4, 1996 and 1496. Read as u16, a
    // pair moves as one sample and its two bytes stay together.
    const Rect pairs{rect.left / 2, rect.top / 2, rect.right / 2, rect.bottom / 2};
    luma();
    resizeInto(asMat(planeOf<u16>(src.record, 1).crop(pairs)), asMat(planeOf<u16>(dst.record, 1)),
               cv::INTER_NEAREST);
  };
  report(ours, measure("resize cubic, luma only", luma), 1);
  report(ours, measure("resize cubic + nearest", both), 1);
}

BENCHMARK(resizePlane) {
  // The 2x jobs write this plane and the 1/8 jobs then read it, so the second report shrinks an
  // enlarged picture.
  OwnedPlane<u8> full = photoPlane(kFullSize);
  OwnedPlane<u8> half = photoPlane(kFullSize.halved());
  OwnedPlane<u8> small = photoPlane({500, 375});
  report(measure("ResizePlaneParallel 2x",
                 [&] { static_cast<void>(ResizePlaneParallel(memory(), half, full)); }),
         measure("resize cubic", [&] { resizeInto(asMat(half), asMat(full), cv::INTER_CUBIC); }));
  report(
      measure("resizeBilinearU8 to 1/8", [&] { wicken::resizeBilinearU8(memory(), full, small); }),
      measure("resize linear", [&] { resizeInto(asMat(full), asMat(small), cv::INTER_LINEAR); }));
}

}  // namespace
}  // namespace lowlux::bench
