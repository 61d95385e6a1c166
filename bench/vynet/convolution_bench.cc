/*
 * Times the network library's convolutions against cv::dnn on one thread. Both get the same random
 * input, weights and bias, and their outputs are compared before a row is printed, so a fast but
 * wrong variant stops with an exception.
 */
#include <opencv2/dnn.hpp>

#include "harness.h"
#include "vynet/ops/filters/variants.h"

namespace lowlux::bench {
namespace {

// Channels, height and width, for input and output alike.
constexpr nn::Shape kMap{32, 64, 64};

cv::Mat randomBlob(const std::vector<int>& dimensions) {
  cv::Mat blob(dimensions, CV_32F);
  cv::randu(blob, -1, 1);
  return blob;
}

void compare(const char* name, const vynet::FloatConv& variant, double goal) {
  // One number stands for both sides, so the variant's kernel must be square.
  const int kernel = variant.shape.columns;
  // Half the kernel, rounded down, keeps the map at 64x64: 1 for 3x3 and 0 for 1x1.
  const int pad = kernel / 2;
  // Depthwise filters see one channel each, which gives weights of 32x1x3x3. With a single group
  // they are 32x32x3x3.
  const int groups = variant.grouping == vynet::kDepthwise ? kMap.channels : 1;
  const cv::Mat input = randomBlob({1, kMap.channels, kMap.height, kMap.width});
  const cv::Mat weights = randomBlob({kMap.channels, kMap.channels / groups, kernel, kernel});
  const cv::Mat bias = randomBlob({kMap.channels, 1});

  cv::dnn::LayerParams layer;
  layer.set("kernel_size", kernel);
  layer.set("pad", pad);
  layer.set("group", groups);
  layer.set("num_output", kMap.channels);
  layer.blobs = {weights, bias};
  cv::dnn::Net net;
  net.addLayerToPrev("convolution", "Convolution", layer);
  net.setInput(input);
  // The clone gives the variant a buffer of its own. Without it, both results could share the
  // network's memory, and the check below would compare a result with itself.
  cv::Mat output = net.forward().clone();

  const vynet::VynConvArgs call{{input.ptr<float>(), kMap},
                                {output.ptr<float>(), kMap},
                                {weights.ptr<float>(), bias.ptr<float>()},
                                {pad, pad, pad, pad}};
  const Timing ours = measure(name, [&] { variant(&call); });
  // The largest difference of any single sample counts, not the average.
  CV_Assert(cv::norm(output, net.forward(), cv::NORM_INF) < 1e-3);
  report(ours, measure("cv::dnn convolution", [&] { net.forward(); }), goal);
}

BENCHMARK(convolution) {
  const int threads = cv::getNumThreads();
  cv::setNumThreads(1);
  compare("convolution 3x3, 32 x 64 x 64", vynet::mf_Vyn_Conv3x3s1_Neon_FL, 2.5);
  compare("convolution 1x1, 32 x 64 x 64", vynet::mf_Vyn_Conv1x1s1_Neon_FL, 2.5);
  compare("depthwise 3x3, 32 x 64 x 64", vynet::mf_Vyn_Conv3x3s1_Dw_Neon_FL, 1.5);
  cv::setNumThreads(threads);
}

}  // namespace
}  // namespace lowlux::bench
