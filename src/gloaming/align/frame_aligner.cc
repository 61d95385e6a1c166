#include "gloaming/align/frame_aligner.h"

#include "base/parallel.h"
#include "base/part_queue.h"

namespace lowlux::gloaming::align {
namespace {

// From this many pixels on, the work is done at a quarter of the size.
constexpr int kLargeFrame = 1536 * 1024;
constexpr int kTrackedPoints = 250;
constexpr int kFramesAtATime = 4;

}  // namespace

FeatureTracker TrackerConfigure(const AlignJob& job, Size frame) {
  assert(job.sceneMask.empty() || job.sceneMask.size() == frame);
  FeatureTracker tracker = FeatureTrackerCreate(job.memory);
  tracker.trackingScale = frame.area() < kLargeFrame ? 1 : 4;
  tracker.maxPoints = kTrackedPoints;
  tracker.sceneMask = job.sceneMask;
  return tracker;
}

void clearResults(AlignJob& job, std::span<AlignedFrame> frames) {
  assert(std::ssize(frames) == job.frameCount && job.frameCount <= kGloamingMaxFrames);
  job.frameStatus.fill(kOk);
  for (AlignedFrame& frame : frames) ModelSetIdentity(frame.model);
}

void forEachMovedFrame(const AlignJob& job, FunctionRef<void(int)> task) {
  const auto align = [&](int frame) {
    if (frame != job.refIndex) task(frame);
  };
  PartQueue frames(job.frameCount, kFramesAtATime, align);
  runParts(std::min(job.frameCount - 1, kFramesAtATime),
           [&](int) { frames.drain(usableThreads()); });
  frames.drain(usableThreads());  // slow threads may have left frames to this one
  frames.rethrowFailure();
}

}  // namespace lowlux::gloaming::align
