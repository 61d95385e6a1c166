/*
 * Compares the merged reference with the witness at work size and turns their differences into a
 * mask. Both lumas are aligned to the anchor and blurred first, so the merge must have left a
 * witness and registerFrames must have run. The thresholded differences are split into everything
 * marked and a solid core; the two are widened by different amounts and then joined.
 */
#include "pipelines/align/motion_mask.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/parallel.h"
#include "imagelib/filters/box_filter.h"
#include "imagelib/masks/distance_morph.h"
#include "kernels/mask_ops.h"
#include "pipelines/align/registration.h"

namespace lowlux {
namespace {

constexpr int kDifferenceRadius = 2;
constexpr int kCoreDepth = 5;
// Counted at work size, so 12 pixels here are 96 in the frame.
constexpr int kCoreWidening = 12;

// Pipeline A's brightness tables match a darker frame, so they are not applied here.
OwnedPlane<u8> comparableLuma(const Capture& capture, const Frame& frame) {
  MemoryManager* memory = capture.memory;
  const PipelineTraits::Motion& rules = capture.traits.motion;
  OwnedPlane<u8> luma =
      rules.matchesBrightness
          ? alignedCopy(memory, withMatchedBrightness(memory, frame.sampledLuma, frame).view(),
                        frame)
          : alignedCopy(memory, frame.sampledLuma, frame);
  wicken::boxFilterU8(memory, luma, luma, rules.blurRadius);
  return luma;
}

OwnedPlane<u8> markDifferences(MemoryManager* memory, ConstPlane<u8> first, ConstPlane<u8> second,
                               int threshold) {
  const auto marked = [threshold](u8 mean) { return mean >= threshold ? 255 : 0; };
  OwnedPlane<u8> mask = mappedPlane<u8>(memory, absoluteDifference, first, second);
  // Averaging comes before the threshold, so a lone pixel hardly counts: a difference of 250
  // within 5 by 5 pixels leaves a mean of 10.
  wicken::boxFilterU8(memory, mask, mask, kDifferenceRadius);
  mapSamples(mask, marked, mask);
  return mask;
}

// The mask without its specks and thin lines.
OwnedPlane<u8> coreOf(MemoryManager* memory, ConstPlane<u8> mask, int growth) {
  OwnedPlane<u8> core = clonePlane(memory, mask);
  wicken::shrinkMask(core, kCoreDepth);
  wicken::growMask(core, growth);
  // Growing can reach beyond the original marks; this takes away whatever the mask did not mark.
  mapSamples(core, std::bit_and<u8>(), core, mask);
  return core;
}

}  // namespace

void buildMotionMask(Capture& capture) {
  if (!capture.isBurst()) return;
  MemoryManager* memory = capture.memory;
  const PipelineTraits::Motion& rules = capture.traits.motion;
  OwnedPlane<u8> merged, witness;
  runTogether([&] { merged = comparableLuma(capture, capture.reference()); },
              [&] { witness = comparableLuma(capture, *capture.motionWitness); });
  OwnedPlane<u8> moved = markDifferences(memory, merged, witness, rules.threshold);
  // The core is taken before `moved` is widened, or specks could become thick enough to survive
  // the shrinking.
  OwnedPlane<u8> core = coreOf(memory, moved, rules.coreGrowth);
  wicken::boxFilterThreshold(memory, core, core, wicken::kGrownMask, kCoreWidening);
  wicken::boxFilterThreshold(memory, moved, moved, wicken::kGrownMask, rules.widening);
  addMask(moved, core);
  capture.motionBuffer = std::move(moved);
  // The record is handed over before the witness is dropped, so that spareImage() reuses these
  // pixels and makes no new image.
  capture.spare.record = capture.motionWitness->image;
  capture.motionWitness.reset();
}

}  // namespace lowlux
