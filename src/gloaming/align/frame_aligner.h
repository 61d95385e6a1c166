// What the two aligners share.
#pragma once

#include "base/function_ref.h"
#include "gloaming/align/align_job.h"
#include "gloaming/align/tracking/feature_tracker.h"

namespace lowlux::gloaming::align {

// For the job's reference, at the scale that suits such frames.
FeatureTracker TrackerConfigure(const AlignJob& job, Size frame);

inline TrackedImage imageOf(const AlignedFrame& frame) {
  return {AlignMatrixWrap(frame.luma), AlignMatrixWrap(frame.quarter)};
}

// Clears the job's statuses and the frames' models.
void clearResults(AlignJob& job, std::span<AlignedFrame> frames);

// Calls task(frame) for every frame but the reference. At most four run at a time, however many
// threads there are; one that lacks memory then is run again on its own.
void forEachMovedFrame(const AlignJob& job, FunctionRef<void(int)> task);

}  // namespace lowlux::gloaming::align
