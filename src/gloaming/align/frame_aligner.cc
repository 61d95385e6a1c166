#include "gloaming/align/frame_aligner.h"

#include "base/part_queue.h"
#include "threadpool/row_bands.h"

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

void forEachMovedFrame(const AlignJob& job, const AlignPools& pools,
                       FunctionRef<void(int, ThreadPool*)> task) {
  const auto align = [&](int frame) {
    if (frame == job.refIndex) return;
    task(frame, pools.main && !pools.perFrame.empty() ? pools.perFrame[frame] : nullptr);
  };
  PartQueue frames(job.frameCount, kFramesAtATime, align);
  runBands(pools.main, std::min(job.frameCount - 1, kFramesAtATime), [&](int) { frames.drain(1); });
  frames.drain(1);  // what slow threads have left, if they took all the bands
  frames.rethrowFailure();
}

Result forEachMovedFrame(const AlignJob& job, const AlignPools& pools, int threads,
                         FunctionRef<void(int, ThreadPool*)> task) {
  std::array<OwnedThreadPool, kGloamingMaxFrames> owned;
  std::array<ThreadPool*, kGloamingMaxFrames> made{};
  const bool makesPools = pools.main && pools.perFrame.empty();
  for (int frame = 0; makesPools && frame < job.frameCount; ++frame) {
    if (frame == job.refIndex) continue;
    owned[frame] = ThreadPool_Create(threads);
    made[frame] = owned[frame].get();
    if (!made[frame]) return kNoFramePools;
  }
  forEachMovedFrame(job, makesPools ? AlignPools{pools.main, made} : pools, task);
  return kOk;
}

}  // namespace lowlux::gloaming::align
