#include "pipelines/chroma/chroma_stage.h"

#include <array>
#include <vector>

#include "base/parallel.h"
#include "core/fusion/frame_blend.h"
#include "imagelib/filters/guided_filter.h"
#include "kernels/mask_ops.h"
#include "pipelines/chroma/chroma_fusion.h"
#include "pipelines/chroma/chroma_matching.h"
#include "pipelines/masks/exposure_weights.h"
#include "pipelines/masks/ghost_regions.h"

namespace lowlux {
namespace {

constexpr wicken::GuidedFilterParams<u8> kWeightSmoothing{.radius = 32, .eps = 16};

// One chroma channel of every frame.
using Channel = std::vector<OwnedPlane<i16>>;

// Skin takes its colour from the reference alone.
void favourReferenceOnFaces(Capture& capture) {
  const auto fadeOut = [](u8 weight, u8 face) {
    return std::max(kFullWeight - face, 0) * weight / kFullWeight;
  };
  for (Frame& frame : capture.frames) {
    if (&frame == &capture.reference()) {
      uniteMask(frame.weightMap, capture.personProtection);
    } else {
      mapSamples(frame.weightMap, fadeOut, frame.weightMap, capture.personProtection);
    }
  }
}

void reweighFramesForColour(Capture& capture) {
  buildChromaWeights(capture);
  runParts(capture.activeCount(), [&](int k) {
    Frame& frame = capture.frames[k];
    OwnedPlane<u8> smoothed(capture.memory, frame.weightMap.size());
    wicken::guidedFilterU8(capture.memory, frame.work.luma, frame.weightMap, smoothed,
                           kWeightSmoothing);
    frame.weightMap = std::move(smoothed);
  });
  adjustWeightsByGhostMaps(capture);
  if (!capture.personProtection.empty()) favourReferenceOnFaces(capture);
}

// U and V.
std::array<Channel, 2> correctFrameChroma(const Capture& capture) {
  const Brightening brightening =
      capture.traits.road.scalesChroma ? Brightening::kScale : Brightening::kOffset;
  Channel u(capture.activeCount()), v(capture.activeCount());
  runParts(capture.activeCount(), [&](int k) {
    u[k] = {capture.memory, capture.workSize()};
    v[k] = {capture.memory, capture.workSize()};
    matchChromaToLuma(capture.frames[k].work, capture.fusedLuma, u[k], v[k], brightening);
  });
  return {std::move(u), std::move(v)};
}

Pyramids<i16> weightPyramids(const Capture& capture) {
  std::vector<ConstPlane<u8>> weights;
  for (const Frame& frame : capture.frames) weights.push_back(frame.weightMap);
  return {capture.memory, weights, pyramidDepth(capture.workSize())};
}

}  // namespace

void processChroma(Capture& capture) {
  if (capture.traits.road.weighsChromaAnew) reweighFramesForColour(capture);
  const std::array<Channel, 2> channels = correctFrameChroma(capture);
  const Pyramids<i16> weights = weightPyramids(capture);
  const std::array fused{&capture.fusedU, &capture.fusedV};
  runParts(fused.size(), [&](int c) {
    const std::vector<ConstPlane<i16>> frames(channels[c].begin(), channels[c].end());
    *fused[c] = fuseChromaChannel(capture.memory, frames, weights, capture.traits);
  });
}

}  // namespace lowlux
