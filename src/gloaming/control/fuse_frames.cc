/*
 * Takes a burst from raw frames to one image. A reference and the frames worth keeping are chosen
 * first; masks are then fitted to the frame size, the kept frames aligned and prefiltered, and
 * those with enough coverage merged. Indices are renumbered at each narrowing: `params.refIndex`
 * counts in the caller's list, the coverage list in the kept burst, and the grids in the final
 * selection. Where nothing is left to merge, the result is a copy of the reference.
 */
#include "gloaming/control/fuse_frames.h"

#include <algorithm>
#include <numeric>

#include "gloaming/control/analysis/frame_scores.h"
#include "gloaming/control/analysis/noise_level.h"
#include "gloaming/control/analysis/ranking.h"
#include "gloaming/control/filters/prefilter.h"
#include "gloaming/control/filters/resize_nearest.h"
#include "gloaming/control/merge/fusion.h"
#include "gloaming/control/motion/align_frames.h"
#include "gloaming/control/motion/coverage.h"
#include "gloaming/control/motion/grid_synthesis.h"
#include "gloaming/denoise/engine_image.h"
#include "gloaming/denoise/filters/local_filters.h"

namespace lowlux::gloaming {
namespace {

constexpr int kGuideBlurRadius = 8;

// Some of a run's frames, in their order, the reference among them.
struct Selection {
  // Renumbers the reference by its place among the chosen frames: with reference 3 and indices 0,
  // 3, 4 it becomes 1. The indices must include it, or `refIndex` stays 0 and names another frame.
  Selection(const Burst& all, std::span<const int> indices) {
    for (const int i : indices) {
      if (i == all.refIndex) refIndex = static_cast<int>(frames.size());
      frames.push_back(all.frames[i]);
    }
  }

  Burst burst() const { return {frames, refIndex}; }

  std::vector<ImageRecord> frames;
  int refIndex = 0;
};

// Sets the reference index. If the caller has flagged any frame, all are kept.
Selection chooseFrames(MemoryManager* memory, GloamingFrameList frames, GloamingParams& params) {
  // The list must not be longer than `refFlags`.
  const auto flags = std::span(params.refFlags).first(frames.size());
  const auto flagged = std::ranges::count(flags, true);
  std::vector<int> scores(frames.size());
  // A single flag names the reference outright and no analysis runs. The scores then stay 0, which
  // is harmless because they are used for ranking only when nothing is flagged.
  if (flagged == 1) {
    params.refIndex = static_cast<int>(std::ranges::find(flags, true) - flags.begin());
  } else {
    std::array<bool, kGloamingMaxFrames> inUse;
    inUse.fill(true);
    params.refIndex = AnalyzeInputFrames(memory, frames, inUse, flags, scores);
  }
  std::vector<int> kept(frames.size());
  std::iota(kept.begin(), kept.end(), 0);
  if (flagged == 0) kept = rankFrames(scores, params.refIndex, params.frameCap);
  return {{frames, params.refIndex}, kept};
}

OwnedPlane<u8> resized(const GloamingContext& context, ConstPlane<u8> mask, Size size) {
  OwnedPlane<u8> result(context.memory, size);
  ResizeNearestParallel(context.memory, mask, result);
  return result;
}

// Must run before alignment and prefiltering, which take the scene mask and the guide mask it
// leaves behind.
void prepareMasks(GloamingContext& context, Size size, GloamingParams& params,
                  OwnedPlane<u8>& sceneMask) {
  if (!sceneMask.empty() && sceneMask.size() != size) sceneMask = resized(context, sceneMask, size);
  // An earlier run's guide mask still steers this one, provided that it fits.
  if (context.guideMask.size() != quarterOf(size)) context.guideMask = {};
  if (!sceneMask.empty() && params.guideSource == kGuideFromSceneMask) {
    // Nearest resizing leaves hard edges, so the mask is blurred at quarter size, where a radius
    // of 8 spans about 32 pixels of the frame on either side.
    const OwnedPlane<u8> hard = resized(context, sceneMask, quarterOf(size));
    OwnedPlane<u8> soft(context.memory, hard.size());
    BoxMeanParallel8(context.memory, hard, soft, kGuideBlurRadius);
    context.guideMask = std::move(soft);
  }
  // This comes after the guide mask is made, so that a guide drawn from the scene mask survives
  // even when the scene mask itself is dropped before alignment.
  if (params.face.count >= 2) {
    params.face.count = 0;
    sceneMask = {};
  }
}

// The grids of the frames that take part, synthesised where no aligner has made them.
MotionGridSet takeGrids(const Burst& burst, Alignment& alignment, std::span<const int> indices) {
  MotionGridSet taken;
  taken.step = alignment.grids.step;
  for (const int i : indices) {
    MotionGrid& grid = taken.frames.emplace_back(std::move(alignment.grids.frames[i]));
    // The reference needs no motion, and finished grids must not be overwritten. The others are
    // filled from their frame's global model.
    if (alignment.grids.done || i == burst.refIndex) continue;
    SynthesizeMotionGrids({.global = alignment.models[i]}, burst.size(), grid, taken.step);
  }
  return taken;
}

Result alignAndMerge(GloamingContext& context, const Burst& kept, OwnedPlane<u8> sceneMask,
                     GloamingParams& params, ImageRecord work) {
  MemoryManager* memory = context.memory;
  // Measured before the prefilter gets the frames, so that the level describes them as they came
  // in.
  const float noiseLevel = noiseLevelFor(memory, kept.reference(), params.denoiseLevel);
  prepareMasks(context, kept.size(), params, sceneMask);
  Alignment alignment;
  if (const Result failure = AlignFrames(context, kept, sceneMask, params, alignment))
    return failure;
  // Alignment was the last user of the scene mask; this frees its memory before the prefilter and
  // the merge.
  sceneMask = {};
  if (const Result failure = PrefilterFrames(memory, kept.frames, params, context.guideMask)) {
    return failure;
  }

  const Coverage coverage = coverageOf(alignment, kept.refIndex, kept.size());
  // With one frame left the result is a plain copy, so the full rectangle set by the caller stays.
  if (coverage.frames.size() > 1) params.validRect = coverage.validRect;
  if (coverage.frames.size() == 1 || params.fusionMethod != kFuseByMerging) {
    return GloamingImageCopy(kept.reference(), work);
  }
  const MotionGridSet grids = takeGrids(kept, alignment, coverage.frames);
  const Selection fused(kept, coverage.frames);
  return FuseAlignedFrames(context, fused.burst(), grids, noiseLevel, params, work);
}

// Whether the merge may write straight to `output`: over the reference, since it reads each pixel
// of that only just before it writes it, but over no other frame. If a refine follows, not even
// over the reference: the refine may run out of memory, and the frames must then be whole.
bool canMergeInto(const ImageRecord& output, const Burst& burst, bool refines) {
  // Compares where planes start, so `output` must either be one of the frames or not overlap them.
  const auto isShared = [&](const ImageRecord& frame, int plane) {
    return frame.ppu8Plane[plane] == output.ppu8Plane[plane];
  };
  for (int i = 0; i < burst.count(); ++i) {
    const ImageRecord& frame = burst.frames[i];
    const bool isOutput = isShared(frame, 0) && isShared(frame, 1) &&
                          std::ranges::equal(frame.i32Pitch, output.i32Pitch);
    // Only a full match, both planes and the pitches, lets the reference pass. Sharing one plane,
    // or both with another pitch, falls through to the refusal below.
    if (i == burst.refIndex && isOutput && !refines) continue;
    if (isShared(frame, 0) || isShared(frame, 1)) return false;
  }
  return true;
}

}  // namespace

Result GloamingFuseFrames(GloamingContext& context, GloamingFrameList frames, ImageRecord* output,
                          GloamingParams& params) {
  // Taken out of the context before anything can fail, so that no later run finds a stale mask.
  OwnedPlane<u8> sceneMask = std::move(context.subContext.sceneMask);
  const Selection selection = chooseFrames(context.memory, frames, params);
  const Burst kept = selection.burst();
  const ImageRecord target = output ? *output : kept.reference();
  // The default for the paths that only copy; a merge of several frames replaces it.
  params.validRect = Rect::of(kept.size());
  if (kept.count() == 1) return GloamingImageCopy(kept.reference(), target);
  if (canMergeInto(target, kept, params.refineEnable)) {
    return alignAndMerge(context, kept, std::move(sceneMask), params, target);
  }
  // The merge would overwrite a frame it still needs, so it goes to an image of its own and is
  // copied over only on success. A failure of `alignAndMerge` thus leaves `target` without a
  // partial merge.
  Image merged = makeImage(context.memory, kept.size(), target.u32Format);
  if (const Result failure =
          alignAndMerge(context, kept, std::move(sceneMask), params, merged.record)) {
    return failure;
  }
  return GloamingImageCopy(merged.record, target);
}

}  // namespace lowlux::gloaming
