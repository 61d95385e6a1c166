#include "pipelines/masks/frame_masks.h"

#include <algorithm>

#include "base/parallel.h"
#include "imagelib/masks/distance_morph.h"
#include "kernels/mask_ops.h"
#include "pipelines/masks/ghost_regions.h"

namespace lowlux {
namespace {

constexpr u8 kUsableBelow = 224;
constexpr u8 kColouredUsableBelow = 92;
constexpr int kSpeckRadius = 2;
constexpr int kRimWidth = 16;

// Falls from 255 at a luma of 160 to 0 at kUsableBelow.
constexpr u8 rimRamp(u8 luma) {
  const u8 headroom = kUsableBelow - std::min(luma, kUsableBelow);
  return headroom >= 64 ? 255 : 4 * headroom;
}

void shrink(const PipelineTraits& traits, Plane<u8> mask, int radius) {
  traits.road.borderErodesMasks ? wicken::maskErode(mask, radius)
                                : wicken::shrinkMask(mask, radius);
}

// 255 where the frame is usable, falling off along the rim. The darkest frame is all there is for
// the highlights, so it is usable everywhere.
OwnedPlane<u8> usableArea(const Capture& capture, int index) {
  const ConstPlane<u8> luma = capture.frames[index].work.luma;
  const u8 mindsColour = capture.traits.road.takesLightsFromDarkerFrames ? 255 : 0;
  const u8 everywhere = index == 0 ? 255 : 0;
  const auto usable = [=](u8 level, u8 coloured) -> u8 {
    const u8 limit = coloured & mindsColour ? +kColouredUsableBelow : +kUsableBelow;
    return level < limit ? 255 : everywhere;
  };
  const auto ramp = [=](u8 level, u8 coloured) {
    return rimRamp(level) & ~(coloured & mindsColour);
  };

  OwnedPlane<u8> mask = mappedPlane<u8>(capture.memory, usable, luma, capture.colourMask);
  shrink(capture.traits, mask, kSpeckRadius);
  wicken::growMask(mask, kSpeckRadius);
  OwnedPlane<u8> core = clonePlane(capture.memory, mask);
  shrink(capture.traits, core, kRimWidth);
  mergeMask(mask, core, mappedPlane<u8>(capture.memory, ramp, luma, capture.colourMask).view());
  return mask;
}

// 0..255: how much of a pixel must come from the reference because the person is there. When no
// face was found after the merge, the score from before it is used. Both count fully from 128 on.
OwnedPlane<u8> personOfReference(const Capture& capture) {
  const auto doubled = [](u8 value) { return std::min(2 * value, 255); };
  return capture.hasPerson() ? mappedPlane<u8>(capture.memory, doubled, capture.personProtection)
                             : mappedPlane<u8>(capture.memory, doubled, capture.personScore);
}

}  // namespace

void buildFrameMasks(Capture& capture) {
  OwnedPlane<u8> person;
  if (capture.traits.road.takesPersonFromReference) person = personOfReference(capture);
  runParts(capture.activeCount(), [&](int k) {
    OwnedPlane<u8> mask = usableArea(capture, k);
    applyGhostRegions(capture.regionOwner, k, mask);
    if (!person.empty()) {
      k == capture.refIndex ? addMask(mask, person) : subtractMask(mask, person);
    }
    halvePlane(mask);
    capture.frames[k].frameMask = std::move(mask);
  });
  if (!person.empty() && capture.hasPerson()) {
    uniteMask(capture.reference().frameMask, capture.personProtection);
  }
}

void fitFrameMasks(Capture& capture) {
  runParts(capture.activeCount() - 1, [&](int k) {
    Frame& frame = capture.frames[k + 1];
    frame.maskFit = fitGuideCoefs(capture.memory, frame.work.luma, frame.frameMask);
  });
}

}  // namespace lowlux
