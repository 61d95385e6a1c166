#include "gloaming/align/frame_aligner.h"

#include <atomic>

#include "threadpool/row_bands.h"

namespace lowlux::gloaming::align {
namespace {

// From this many pixels on, the work is done at a quarter of the size.
constexpr int kLargeFrame = 1536 * 1024;
constexpr int kTrackedPoints = 250;
constexpr int kFramesAtATime = 4;

FeatureTracker TrackerConfigure(const AlignJob& job, Size frame) {
  FeatureTracker tracker = FeatureTrackerCreate(job.memory);
  tracker.trackingScale = frame.area() < kLargeFrame ? 1 : 4;
  tracker.maxPoints = kTrackedPoints;
  tracker.sceneMask = job.sceneMask;
  return tracker;
}

}  // namespace

FrameAligner::FrameAligner(AlignJob& job, std::span<AlignedFrame> frames)
    : job_(job), frames_(frames), tracker_(TrackerConfigure(job, frameSize())) {
  assert(std::ssize(frames) == job.frameCount && job.frameCount <= kGloamingMaxFrames);
  assert(job.sceneMask.empty() || job.sceneMask.size() == frameSize());
  job.frameStatus.fill(kOk);
  for (AlignedFrame& frame : frames) ModelSetIdentity(frame.model);
}

TrackedImage FrameAligner::imageOf(int frame) const {
  return {AlignMatrixWrap(frames_[frame].luma), AlignMatrixWrap(frames_[frame].quarter)};
}

void FrameAligner::forEachMovedFrame(const AlignPools& pools,
                                     FunctionRef<void(int, ThreadPool*)> task) const {
  std::atomic<int> next = 0;
  runBands(pools.main, std::min(job_.frameCount - 1, kFramesAtATime), [&](int) {
    for (int frame = next++; frame < job_.frameCount; frame = next++) {
      if (frame == job_.refIndex) continue;
      task(frame, pools.main && !pools.perFrame.empty() ? pools.perFrame[frame] : nullptr);
    }
  });
}

Result FrameAligner::forEachMovedFrame(const AlignPools& pools, int threads,
                                       FunctionRef<void(int, ThreadPool*)> task) const {
  std::array<OwnedThreadPool, kGloamingMaxFrames> owned;
  std::array<ThreadPool*, kGloamingMaxFrames> made{};
  const bool makesPools = pools.main && pools.perFrame.empty();
  for (int frame = 0; makesPools && frame < job_.frameCount; ++frame) {
    if (frame == job_.refIndex) continue;
    owned[frame] = ThreadPool_Create(threads);
    made[frame] = owned[frame].get();
    if (!made[frame]) return kNoFramePools;
  }
  forEachMovedFrame(makesPools ? AlignPools{pools.main, made} : pools, task);
  return kOk;
}

}  // namespace lowlux::gloaming::align
