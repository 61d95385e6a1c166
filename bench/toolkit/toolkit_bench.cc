/*
 * Times the toolkit's conversion, rotation and resizing against OpenCV held to one thread. The
 * jobs share two big buffers: what one conversion writes is the input of the next job. A goal of
 * 1.5 allows each routine half as much time again as OpenCV.
 */
#include <opencv2/imgproc.hpp>

#include "harness.h"
#include "toolkit/convert/converters.h"
#include "toolkit/resize/half_pixel.h"
#include "toolkit/rotate/rotate.h"

namespace lowlux::bench {

using namespace toolkit;

BENCHMARK(toolkit) {
  const auto [width, height] = kFullSize;
  OwnedPlane<u8> yuv = photoPlane({width, height * 3 / 2});
  // Three bytes per pixel make rows of 12000 samples; reshape(3) below turns them into 4000 pixels
  // of three channels.
  OwnedPlane<u8> bgr = photoPlane({3 * width, height});
  ImageRecord nv21{kNv21, width, height, {yuv.data, yuv.row(height)}, {width, width}};
  ImageRecord bgr24{kBgr24, width, height, {bgr.data}, {bgr.pitch}};
  const Plane<u8> luma = yuv.rows({0, height});
  // A quarter turn swaps the sides.
  OwnedPlane<u8> turned(memory(), {height, width});
  // Both sides shrink by the same factor, 0.725, which is not a simple fraction such as a half.
  OwnedPlane<u8> smaller(memory(), {2900, 2175});
  std::vector<u8> scratch(halfPixelScratchBytes(smaller.width));
  cv::Mat yuvMat = asMat(yuv);
  cv::Mat bgrMat = asMat(bgr).reshape(3);
  cv::Mat out;

  const int threads = cv::getNumThreads();
  // The setting is global, so the old count is put back at the end for benchmarks that run later.
  cv::setNumThreads(1);
  report(measure("ImgNv21ToRgb24", [&] { ImgNv21ToRgb24(&nv21, &bgr24); }),
         measure("cv::cvtColor", [&] { cv::cvtColor(yuvMat, bgrMat, cv::COLOR_YUV2BGR_NV21); }),
         1.5);
  // OpenCV writes no semi-planar format; YV12 has the same samples.
  report(measure("ImgBgr24ToNv21", [&] { ImgBgr24ToNv21(&bgr24, &nv21); }),
         measure("cv::cvtColor to YV12",
                 [&] { cv::cvtColor(bgrMat, yuvMat, cv::COLOR_BGR2YUV_YV12); }),
         1.5);
  report(measure("ImgRotatePlane by 90", [&] { ImgRotatePlane(90, luma, turned); }),
         measure("cv::rotate", [&] { cv::rotate(asMat(luma), out, cv::ROTATE_90_CLOCKWISE); }),
         1.5);
  report(measure("ImgResizePlane to 2900", [&] { ImgResizePlane(scratch, luma, smaller); }),
         measure("cv::resize",
                 [&] {
                   cv::resize(asMat(luma), out, {smaller.width, smaller.height});
                 }),
         1.5);
  cv::setNumThreads(threads);
}

}  // namespace lowlux::bench
