#include <opencv2/imgproc.hpp>
#include <opencv2/xphoto.hpp>

#include "core/denoise/block_denoiser.h"
#include "harness.h"
#include "kernels/median.h"

namespace lowlux::bench {

// OpenCV keeps a patch for every pixel, over 12 GB at full size, so it is timed on a part of the
// picture and its time is scaled by the area.
BENCHMARK(denoiseBlocks) {
  constexpr float kSigma = 4;
  constexpr Size kPart{500, 375};
  OwnedPlane<u8> photo = photoPlane(kFullSize);
  OwnedPlane<u8> plane(nullptr, kFullSize);
  const Timing ours = measure(
      "denoiseBlocks", [&] { denoiseBlocks(memory(), plane, kSigma); },
      [&] { copyPlane(photo, plane); });

  cv::Mat out;
  Timing theirs = measure("dctDenoising (scaled)", [&] {
    cv::xphoto::dctDenoising(asMat(photo.crop(Rect::of(kPart))), out, kSigma, 16);
  });
  theirs.milliseconds *= double(kFullSize.area()) / kPart.area();
  report(ours, theirs, 0.01);
}

BENCHMARK(medianFilter3x3) {
  OwnedPlane<u8> photo = photoPlane(kFullSize);
  OwnedPlane<u8> plane(nullptr, kFullSize);
  cv::Mat out = asMat(plane);
  report(measure("medianFilter3x3", [&] { medianFilter3x3(memory(), photo, plane); }),
         measure("medianBlur", [&] { cv::medianBlur(asMat(photo), out, 3); }));
}

}  // namespace lowlux::bench
