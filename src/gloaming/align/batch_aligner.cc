// Aligns each frame by one model, its masked region by another, and refines that by a dense flow.

#include <cmath>

#include "gloaming/align/dense/dense_flow.h"
#include "gloaming/align/frame_aligner.h"
#include "gloaming/align/grids/position_grids.h"

namespace lowlux::gloaming::align {
namespace {

constexpr float kFarShift = 30;
constexpr float kShiftOutOfReach = 200;

// The larger of the model's two shifts decides, and it outranks the tracker's status: shifts of
// -45 and 10 give kMovedFar even if the tracker reported kOk. Exactly 30 still passes, and exactly
// 200 is still kMovedFar.
Result statusOf(const FrameMotion& motion) {
  const float shift = std::max(std::abs(motion.frame[2]), std::abs(motion.frame[5]));
  if (shift > kShiftOutOfReach) return kMovedOutOfReach;
  return shift > kFarShift ? kMovedFar : motion.status;
}

// Serves one run of one job. Tracking fills the models and statuses, and the grids follow from
// them, directly or through the dense flow. It keeps a reference to the job and a view of the
// frames, so both must outlive it.
class BatchAligner {
 public:
  // The reference's luma sets up the tracker, so refIndex must already be valid here.
  BatchAligner(AlignJob& job, std::span<AlignedFrame> frames)
      : job_(job),
        frames_(frames),
        tracker_(TrackerConfigure(job, frames[job.refIndex].luma.size())) {
    clearResults(job, frames);
    std::ranges::transform(frames, images_.begin(), imageOf);
  }

  // Cancelling is possible after the keypoints and after the tracking, not during the dense stage.
  // A run cancelled after the tracking has its models and statuses but no new grids.
  Result AlignAll() {
    if (const Result result = TrackAllFrames(); result != kOk) return result;
    if (isCancelled()) return kAlignCancelled;
    if (!job_.sceneMask.empty()) return DenseRefineAll();
    forEachUsableFrame([&](int frame) {
      FillGridsFromFlowMaps(modelFlowOf(frame).view(), workScale(), job_.gridStep,
                            frames_[frame].grid);
    });
    return kOk;
  }

 private:
  int workScale() const { return tracker_.trackingScale; }
  bool isCancelled() const { return job_.cancelled && job_.cancelled(); }

  // Every scale but 1 selects the quarter image. The model flow, the dense flow's reference and
  // its frames all take their size from here, so they agree.
  ConstPlane<u8> workingImageOf(int frame) const {
    return (workScale() == 1 ? images_[frame].luma : images_[frame].quarter).plane();
  }

  Result TrackAllFrames() {
    const Result result = DetectKeypoints(tracker_, images_[job_.refIndex], Selection::kCounted);
    if (result != kOk) return result;
    if (isCancelled()) return kAlignCancelled;
    forEachMovedFrame(job_, [&](int frame) { TrackOneFrame(frame); });
    return kOk;
  }

  void TrackOneFrame(int frame) {
    const FrameMotion motion = TrackFrameToReference(tracker_, images_[frame]);
    // Stored whatever the status turns out to be; a rejected frame only goes without a new grid.
    frames_[frame].model = motion.frame;
    maskModels_[frame] = motion.masked;
    job_.frameStatus[frame] = statusOf(motion);
  }

  void forEachUsableFrame(FunctionRef<void(int)> task) {
    forEachMovedFrame(job_, [&](int frame) {
      if (job_.frameStatus[frame] == kOk) task(frame);
    });
  }

  OwnedPlane<Point<float>> modelFlowOf(int frame) const {
    OwnedPlane<Point<float>> flow(job_.memory, workingImageOf(frame).size());
    ModelToFlowMaps(job_.sceneMask, frames_[frame].model, maskModels_[frame], workScale(), flow);
    return flow;
  }

  Result DenseRefineAll() {
    const ConstPlane<u8> reference = workingImageOf(job_.refIndex);
    DenseFlowContext context;
    // The preset must come before the setup, which reads its patch stride, and setting it later
    // would drop the levels.
    DenseFlowSetPreset(context, DensePreset::kFullSize);
    const Result result = DenseFlowSetup(context, job_.memory, reference);
    if (result != kOk) return result;
    const GridMasks masks = BuildGridMasks(job_.memory, job_.sceneMask, reference.size());
    forEachUsableFrame([&](int frame) { DenseRefineFrame(context, masks, frame); });
    return kOk;
  }

  // The model's flow is where the dense search starts, and it is needed again to fill the grid.
  // Smoothing comes last because it works on the filled grid.
  void DenseRefineFrame(const DenseFlowContext& context, const GridMasks& masks, int frame) const {
    const PositionGrid& grid = frames_[frame].grid;
    const auto model = modelFlowOf(frame);
    const auto dense =
        DenseFlowFrame(context, job_.memory, workingImageOf(frame), model, masks.wide);
    FillGridsFromDenseFlow(dense, model, masks, workScale(), job_.gridStep, grid);
    SmoothGridAtMaskBoundary(job_.memory, job_.sceneMask, job_.gridStep, grid);
  }

  AlignJob& job_;
  const std::span<AlignedFrame> frames_;
  FeatureTracker tracker_;
  std::array<TrackedImage, kGloamingMaxFrames> images_;
  std::array<Model, kGloamingMaxFrames> maskModels_;
};

}  // namespace
}  // namespace lowlux::gloaming::align

namespace lowlux::gloaming {

Result RunBatchAligner(AlignJob& job, std::span<AlignedFrame> frames) {
  return align::BatchAligner(job, frames).AlignAll();
}

}  // namespace lowlux::gloaming
