/*
 * Times three steps of registration: shrinking the luma, preparing a tracker for a reference, and
 * tracking and fitting five frames. The frames are one synthetic picture under growing affine
 * shakes, so the tracker has known motion to follow. The first step stands beside OpenCV's area
 * resize, the others beside its corner search on the same picture.
 */
#include <opencv2/imgproc.hpp>

#include "core/motion/trusted_motion.h"
#include "core/reduce/downscale.h"
#include "core/track/frame_tracker.h"
#include "harness.h"

namespace lowlux::bench {
namespace {

constexpr Size kWorkSize{500, 375};
constexpr int kFrames = 5;

// Blobs a few pixels wide, so that every cell has its corners.
cv::Mat texturedPicture() {
  // A grid of 100 x 75 random values, enlarged five times. The fixed seed gives the same picture
  // in every run.
  cv::Mat knots(kWorkSize.height / 5, kWorkSize.width / 5, CV_8U);
  cv::RNG(1).fill(knots, cv::RNG::UNIFORM, 0, 256);
  cv::Mat picture;
  cv::resize(knots, picture, {kWorkSize.width, kWorkSize.height}, 0, 0, cv::INTER_CUBIC);
  return picture;
}

OwnedPlane<u8> shaken(const cv::Mat& picture, double amount) {
  OwnedPlane<u8> frame(memory(), kWorkSize);
  // Maps picture to frame, as warpAffine expects without WARP_INVERSE_MAP. An amount of 5 moves
  // the origin by 6.5 and -3.5 pixels.
  const cv::Matx23d shake(1, -0.002 * amount, 1.3 * amount, 0.002 * amount, 1, -0.7 * amount);
  cv::warpAffine(picture, asMat(frame), shake, picture.size(), cv::INTER_LINEAR,
                 cv::BORDER_REFLECT);
  return frame;
}

BENCHMARK(registration) {
  auto luma = photoPlane(kFullSize);
  OwnedPlane<u8> small(memory(), kWorkSize);
  report(measure("downscaleLumaBy8", [&] { downscaleLumaBy8(luma, small); }),
         measure("cv::resize, area", [&] {
           cv::resize(asMat(luma), asMat(small), asMat(small).size(), 0, 0, cv::INTER_AREA);
         }));

  const cv::Mat picture = texturedPicture();
  const auto reference = shaken(picture, 0);
  std::vector<OwnedPlane<u8>> frames;
  for (int i = 1; i <= kFrames; ++i) frames.push_back(shaken(picture, i));

  std::vector<cv::Point2f> corners;
  const Timing yardstick = measure(
      "cv::goodFeaturesToTrack", [&] { cv::goodFeaturesToTrack(picture, corners, 100, 0.01, 25); });
  report(measure("trackerCreate", [&] { FrameTracker(memory(), reference); }), yardstick);

  // Made outside the timed work, so the last row leaves out what trackerCreate measures.
  const FrameTracker tracker(memory(), reference);
  const auto registerFrames = [&] {
    for (const auto& frame : frames) {
      std::vector<PointPair> pairs;
      for (const TrackedPoint& point : tracker.trackerTrackFrame(memory(), frame)) {
        if (point.matchesWithin(44)) pairs.push_back(point.pair);
      }
      trustedMotion(pairs, kWorkSize);
    }
  };
  report(measure("track and fit 5 frames", registerFrames), yardstick);
}

}  // namespace
}  // namespace lowlux::bench
