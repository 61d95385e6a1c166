/*
 * Times the steps of pyramid fusion. One reduction of a full plane is compared with cv::pyrDown,
 * and its time then becomes the yardstick for the other steps. Goals therefore read as multiples
 * of a reduction: 4 allows a step the time of four. Some steps work on full planes and others at
 * an eighth of the width and height, so ratios of different rows are not costs per pixel.
 */
#include <opencv2/imgproc.hpp>
#include <vector>

#include "core/fusion/frame_blend.h"
#include "core/fusion/guided_weights.h"
#include "core/fusion/pyramid_fusion.h"
#include "core/reduce/reduced_frame.h"
#include "harness.h"
#include "kernels/pyramid.h"

namespace lowlux::bench {
namespace {

// 4000x3000 halved three times is 500x375, with nothing to round.
constexpr Size kWorkSize = kFullSize.halved().halved().halved();

struct Frame {
  OwnedPlane<u8> luma = photoPlane(kFullSize);
  OwnedPlane<u8> pairs = photoPlane({kFullSize.width, kFullSize.height / 2});
  // The record points into the two planes above. It must stay below them, because members are
  // initialised in order of declaration, and it must not be used after the Frame is gone.
  ImageRecord record{
      kNv21, luma.width, luma.height, {luma.data, pairs.data}, {luma.pitch, pairs.pitch}};
};

template <typename T>
Timing measureFusion(const char* name) {
  constexpr int kInputs = 6;
  const auto bytes = photoPlane(kWorkSize);
  // Scaled by 16, samples reach 4080, which fits i16 as well as i32, so both versions fuse the
  // same values.
  const auto input = mappedPlane<T>(
      nullptr, [](u8 value) { return 16 * value; }, bytes);
  // All six inputs are views of one plane, and the weights are views of another. The amount of
  // work is that of six frames, without the memory for six.
  const std::vector<ConstPlane<T>> inputs(kInputs, input);
  const std::vector<ConstPlane<u8>> weights(kInputs, bytes);
  return measure(name, [&] { fusePyramid<T>(memory(), inputs, weights, pyramidDepth(kWorkSize)); });
}

// Where a capture works row by row, the whole-plane forms stand for the same loops.
BENCHMARK(pyramid) {
  Frame frame, picture;
  OwnedPlane<i16> level(memory(), kFullSize.halved());
  OwnedPlane<u8> weights(memory(), kFullSize);
  const auto guide = photoPlane(kWorkSize), mask = photoPlane(kWorkSize, 2);
  // Fitted on 500x375 samples, but applied to the full plane further down.
  const GuideCoefs coefs = fitGuideCoefs(memory(), guide, mask);
  // Frames and masks correspond by index: the picture has an empty mask and the second frame has
  // the weights.
  ImageRecord frames[] = {picture.record, frame.record};
  const ConstPlane<u8> masks[] = {{}, weights};

  cv::Mat half;
  const Timing reduction = measure("reducePlaneU8", [&] { reducePlaneU8(frame.luma, level); });
  report(reduction, measure("pyrDown", [&] { cv::pyrDown(asMat(frame.luma), half); }), 2);

  const auto beside = [&](const char* name, double goal, const std::function<void()>& run) {
    report(measure(name, run), reduction, goal);
  };
  beside("applyGuidedWeights", 4,
         [&] { applyGuidedWeights(memory(), coefs, frame.luma, weights); });
  beside("chromaDetailU8", 4, [&] { chromaDetailU8(level, picture.luma); });
  beside("chromaCollapseU8", 4, [&] { chromaCollapseU8(level, picture.luma); });
  beside("blendFramesByMasks, one frame", 4, [&] { blendFramesByMasks(frames, masks); });
  beside("prepareFrameChroma", 0, [&] { prepareFrameChroma(memory(), frame.record); });
  beside("fitGuideCoefs, work size", 0, [&] { fitGuideCoefs(memory(), guide, mask); });
  report(measureFusion<i16>("fusePyramid, 6 x i16, work size"), reduction);
  report(measureFusion<i32>("fusePyramid, 6 x i32, work size"), reduction);
}

}  // namespace
}  // namespace lowlux::bench
