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
      uniteMask(frame.colourWeight, capture.personProtection);
    } else {
      mapSamples(frame.colourWeight, fadeOut, frame.colourWeight, capture.personProtection);
    }
  }
}

void reweighFramesForColour(Capture& capture) {
  buildChromaWeights(capture);
  runParts(capture.activeCount(), [&](int k) {
    Frame& frame = capture.frames[k];
    OwnedPlane<u8> smoothed(capture.memory, frame.colourWeight.size());
    wicken::guidedFilterU8(capture.memory, frame.work.luma, frame.colourWeight, smoothed,
                           kWeightSmoothing);
    frame.colourWeight = std::move(smoothed);
  });
  adjustWeightsByGhostMaps(capture, &Frame::colourWeight);
  if (!capture.personProtection.empty()) favourReferenceOnFaces(capture);
}

// U and V.
std::array<Channel, 2> correctFrameChroma(const Capture& capture) {
  const Brightening brightening =
      capture.traits.road.scalesChroma ? Brightening::kScale : Brightening::kOffset;
  Channel u, v;
  for (const Frame& frame : capture.frames) {
    u.emplace_back(capture.memory, capture.workSize());
    v.emplace_back(capture.memory, capture.workSize());
    matchChromaToLuma(frame.work, capture.fusedLuma, u.back(), v.back(), brightening);
  }
  return {std::move(u), std::move(v)};
}

}  // namespace

void weighColours(Capture& capture) {
  if (capture.traits.road.weighsChromaAnew) reweighFramesForColour(capture);
  std::vector<ConstPlane<u8>> weights;
  for (const Frame& frame : capture.frames) {
    weights.push_back(capture.traits.road.weighsChromaAnew ? frame.colourWeight : frame.weightMap);
  }
  capture.chromaWeights.emplace(capture.memory, weights, pyramidDepth(capture.workSize()));
}

void processChroma(Capture& capture) {
  const std::array<Channel, 2> channels = correctFrameChroma(capture);
  const std::array fused{&capture.fusedU, &capture.fusedV};
  runParts(fused.size(), [&](int c) {
    const std::vector<ConstPlane<i16>> frames(channels[c].begin(), channels[c].end());
    *fused[c] = fuseChromaChannel(capture.memory, frames, *capture.chromaWeights, capture.traits);
  });
}

}  // namespace lowlux
