/*
 * Times refineMask on a full picture against OpenCV's trip to RGB and back. The refiner changes
 * the picture in place, so a separate photo is copied over it before each run, while the yardstick
 * reads the photo directly.
 */
#include <opencv2/imgproc.hpp>

#include "harness.h"
#include "pipelines/output/mask_refiner.h"

namespace lowlux::bench {

// The yardstick only goes to RGB and back, which is the least that any colour step has to do.
BENCHMARK(refineMask) {
  // One plane holds the whole NV21 picture: 3000 rows of luma, then 1500 rows of interleaved
  // chroma, 4500 in all. OpenCV expects the same layout in a single matrix.
  OwnedPlane<u8> photo = photoPlane({kFullSize.width, kFullSize.height * 3 / 2});
  const OwnedPlane<u8> edgeMask = photoPlane({kFullSize.width / 8, kFullSize.height / 8}, 2);
  OwnedPlane<u8> pixels(nullptr, photo.size());
  const ImageRecord picture{kNv21,
                            kFullSize.width,
                            kFullSize.height,
                            {pixels.data, pixels.row(kFullSize.height)},
                            {pixels.pitch, pixels.pitch}};
  const RefinerSettings settings{.gain = 30, .threshold = 100, .contrast = 10, .brightness = 10};
  const Timing ours = measure(
      "refineMask", [&] { refineMask(memory(), picture, edgeMask, settings); },
      [&] { copyPlane(photo, pixels); });

  cv::Mat rgb, yuv;
  report(ours, measure("cvtColor to RGB and back", [&] {
           cv::cvtColor(asMat(photo), rgb, cv::COLOR_YUV2RGB_NV21);
           cv::cvtColor(rgb, yuv, cv::COLOR_RGB2YUV_I420);
         }));
}

}  // namespace lowlux::bench
