/*
 * Finds how each frame has moved against the reference. AlignFrames first stores the answer for no
 * motion, so a mode without an aligner can return at once. Otherwise it sets up a job, and
 * runAligner gives the frames 8-bit luma and float grids, runs the chosen aligner and converts the
 * grids of usable frames to Q8.
 */
#include "gloaming/control/motion/align_frames.h"

#include <tuple>

#include "gloaming/denoise/engine_image.h"

namespace lowlux::gloaming {
namespace {

constexpr int kMeshSize = 12;
constexpr Size kSmallestWithMesh{1080, 720};

// What one frame needs while it is aligned.
struct FrameWork {
  OwnedPlane<u8> shallowLuma;  // of a 10-bit frame
  // Both grids stay empty for the reference. AlignedFrame refers to them, so this work must
  // outlive the aligner's run and the conversion after it.
  OwnedPlane<float> xGrid;
  OwnedPlane<float> yGrid;
};

AlignedFrame prepareFrame(const AlignJob& job, const Burst& burst, int index, FrameWork& work) {
  const ImageRecord& frame = burst.frames[index];
  if (index != burst.refIndex) {
    work.xGrid = OwnedPlane<float>(job.memory, job.gridSize, 0);
    work.yGrid = OwnedPlane<float>(job.memory, job.gridSize, 0);
  }
  const PositionGrid grid{work.xGrid, work.yGrid};
  if (!isP010(frame.u32Format)) return {lumaOf(frame), grid};
  work.shallowLuma = OwnedPlane<u8>(job.memory, burst.size());
  std::ignore = ImageTo8Bit(frame, grayImageOf(work.shallowLuma), true, false);  // takes any P010
  return {work.shallowLuma, grid};
}

Result runAligner(const Burst& burst, AlignJob& job, decltype(RunBatchAligner)& aligner,
                  Alignment& alignment) {
  std::vector<FrameWork> work(burst.count());
  std::vector<AlignedFrame> frames(burst.count());
  for (int i = 0; i < burst.count(); ++i) frames[i] = prepareFrame(job, burst, i, work[i]);
  // On failure the alignment still holds the result of withoutMotion, where each status is kOk, so
  // callers have to go by the returned value.
  if (const Result failure = aligner(job, frames)) return failure;

  const auto inQ8 = [](float position) { return toQ8(position); };
  for (int i = 0; i < burst.count(); ++i) {
    alignment.models[i] = frames[i].model;
    alignment.status[i] = AlignJobGetStatus(job)[i];
    if (!alignment.isUsable(i)) continue;
    mapSamples(alignment.grids.frames[i].x, inQ8, frames[i].grid.x);
    mapSamples(alignment.grids.frames[i].y, inQ8, frames[i].grid.y);
  }
  // Set even when single frames could not be aligned; coverageOf checks their status before it
  // reads a grid.
  alignment.grids.done = true;
  return kOk;
}

Alignment withoutMotion(MemoryManager* memory, const Burst& burst, int step) {
  Alignment alignment{std::vector<Model>(burst.count()), std::vector(burst.count(), kOk), {}};
  alignment.grids.step = step;
  for (int i = 0; i < burst.count(); ++i) {
    alignment.grids.frames.push_back(
        i == burst.refIndex ? MotionGrid() : MotionGrid(memory, gridSizeFor(burst.size(), step)));
  }
  return alignment;
}

// Without a mask, modes 1 and 3 both turn into 0, so even a request for no alignment then runs the
// per-frame aligner.
int effectiveMode(int mode, bool hasSceneMask) {
  const bool needsSceneMask = mode == kAlignBatch || mode == kAlignNoneWithSceneMask;
  return needsSceneMask && !hasSceneMask ? kAlignPerFrame : mode;
}

}  // namespace

Result AlignFrames(const GloamingContext& context, const Burst& burst, ConstPlane<u8> sceneMask,
                   const GloamingParams& params, Alignment& alignment, int gridStep) {
  alignment = withoutMotion(context.memory, burst, gridStep);
  const int mode = effectiveMode(params.alignMode, !sceneMask.empty());
  if (mode != kAlignPerFrame && mode != kAlignBatch) return kOk;

  AlignJob job = AlignJobCreate(context.memory);
  AlignJobSetFrameCount(job, burst.count());
  AlignJobSetRefIndex(job, burst.refIndex);
  AlignJobSetSceneMask(job, sceneMask);
  AlignJobSetFaceBlock(job, params.face);
  AlignJobSetGridStep(job, gridStep);
  // The size must come from the same step as in withoutMotion, because the grids are converted
  // node by node: 1920 x 1080 at step 16 gives 122 x 69 nodes.
  AlignJobSetGridSize(job, gridSizeFor(burst.size(), gridStep));
  if (mode == kAlignBatch) return runAligner(burst, job, RunBatchAligner, alignment);
  AlignJobSetMeshSize(job, covers(burst.size(), kSmallestWithMesh) ? kMeshSize : 1);
  return runAligner(burst, job, RunPerFrameAligner, alignment);
}

}  // namespace lowlux::gloaming
