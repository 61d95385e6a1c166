/*
 * Brings the chroma of each frame to the brightness of the fused luma, then blends the results by
 * one shared weight pyramid, U and V separately. weighColours has to run first, because
 * processChroma dereferences chromaWeights, and fusedLuma must be ready by then too. The weights
 * are either the frames' weightMap or a colourWeight rebuilt here for colour alone, as the
 * capture's traits decide.
 */
#include "pipelines/chroma/chroma_stage.h"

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

// The chroma of every frame.
struct FrameColours {
  std::vector<OwnedPlane<i16>> u, v;
};

// A person takes its colours from the reference alone.
void favourReferenceOnPerson(Capture& capture) {
  const auto fadeOut = [](u8 weight, u8 protection) {
    // With a full weight of 128, a weight of 100 under protection 32 becomes 96 * 100 / 128 = 75.
    // From protection 128 on it becomes 0.
    return std::max(kFullWeight - protection, 0) * weight / kFullWeight;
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
  // Part k replaces the colourWeight of frame k and of no other, so the parts do not depend on
  // each other.
  runParts(capture.activeCount(), [&](int k) {
    Frame& frame = capture.frames[k];
    OwnedPlane<u8> smoothed(capture.memory, frame.colourWeight.size());
    wicken::guidedFilterU8(capture.memory, frame.work.luma, frame.colourWeight, smoothed,
                           kWeightSmoothing);
    frame.colourWeight = std::move(smoothed);
  });
  // The ghost maps come after the smoothing, which would otherwise blur their corrections, and the
  // person comes last, so that nothing here weakens its protection again.
  adjustWeightsByGhostMaps(capture, &Frame::colourWeight);
  if (!capture.personProtection.empty()) favourReferenceOnPerson(capture);
}

FrameColours correctFrameChroma(const Capture& capture) {
  const Brightening brightening =
      capture.traits.road.scalesChroma ? Brightening::kScale : Brightening::kOffset;
  FrameColours colours;
  for (const Frame& frame : capture.frames) {
    // u and v refer into two different vectors, so the second emplace_back cannot invalidate the
    // first reference. Neither may be kept beyond this pass.
    OwnedPlane<i16>& u = colours.u.emplace_back(capture.memory, capture.workSize());
    OwnedPlane<i16>& v = colours.v.emplace_back(capture.memory, capture.workSize());
    matchChromaToLuma(frame.work, capture.fusedLuma, u, v, brightening);
  }
  return colours;
}

}  // namespace

void weighColours(Capture& capture) {
  if (capture.traits.road.weighsChromaAnew) reweighFramesForColour(capture);
  std::vector<ConstPlane<u8>> weights;
  for (const Frame& frame : capture.frames) {
    // The same trait guards the rebuilding above, so colourWeight is read only after it has been
    // made.
    weights.push_back(capture.traits.road.weighsChromaAnew ? frame.colourWeight : frame.weightMap);
  }
  capture.chromaWeights.emplace(capture.memory, weights, pyramidDepth(capture.workSize()));
}

void processChroma(Capture& capture) {
  const FrameColours colours = correctFrameChroma(capture);
  // The channel's planes stand in the order of capture.frames, as the weights do; the fusion pairs
  // them by position.
  const auto fuse = [&](const std::vector<OwnedPlane<i16>>& channel) {
    const std::vector<ConstPlane<i16>> frames(channel.begin(), channel.end());
    return fuseChromaChannel(capture.memory, frames, *capture.chromaWeights, capture.traits);
  };
  runTogether([&] { capture.fusedU = fuse(colours.u); }, [&] { capture.fusedV = fuse(colours.v); });
}

}  // namespace lowlux
