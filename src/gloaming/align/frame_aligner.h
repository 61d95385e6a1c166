#pragma once

#include "base/function_ref.h"
#include "gloaming/align/align_job.h"
#include "gloaming/align/tracking/feature_tracker.h"

namespace lowlux::gloaming::align {

// What the two aligners share: the job, the scale they work at, and a tracker set up for both.
class FrameAligner {
 protected:
  // Clears the job's statuses and the frames' models.
  FrameAligner(AlignJob& job, std::span<AlignedFrame> frames);
  ~FrameAligner() = default;

  Size frameSize() const { return frames_[job_.refIndex].luma.size(); }
  int workScale() const { return tracker_.trackingScale; }
  TrackedImage imageOf(int frame) const;

  // Calls task(frame, its pool) for every frame but the reference. At most four run at a time,
  // however large the main pool, which bounds their memory.
  void forEachMovedFrame(const AlignPools& pools, FunctionRef<void(int, ThreadPool*)> task) const;
  // The same, with pools of `threads` made for the call where there are none. kNoFramePools.
  [[nodiscard]] Result forEachMovedFrame(const AlignPools& pools, int threads,
                                         FunctionRef<void(int, ThreadPool*)> task) const;

  AlignJob& job_;
  std::span<AlignedFrame> frames_;
  FeatureTracker tracker_;
};

}  // namespace lowlux::gloaming::align
