/*
 * Shrinks every frame's luma and, for a burst, finds how each frame differs from one anchor in
 * brightness and in motion. The brightness goes into the frame's lut, the motion into its model.
 * All frames have to be sampled before any is registered, because each is compared with the
 * anchor's small luma.
 */
#include "pipelines/registration.h"

#include <numeric>
#include <vector>

#include "base/log.h"
#include "base/parallel.h"
#include "core/downscale.h"
#include "core/frame_tracker.h"
#include "core/motion_estimation.h"
#include "core/warp.h"

namespace lowlux {
namespace {

constexpr int kMatchDistance = 44;  // of a descriptor's 256 bits

// The pointers lead into the capture itself, so its frames must not be added or removed while the
// list is in use.
std::vector<Frame*> framesWithWitness(Capture& capture) {
  std::vector<Frame*> frames;
  for (Frame& frame : capture.frames) frames.push_back(&frame);
  if (capture.motionWitness) frames.push_back(&*capture.motionWitness);
  return frames;
}

void sampleFrame(const Capture& capture, Frame& frame) {
  frame.sampledLuma = OwnedPlane<u8>(capture.memory, capture.workSize());
  downscaleLumaBy8(lumaOf(frame.image), frame.sampledLuma);
  // An identity table, which stays in force for the anchor and for frames that are not from a
  // burst.
  std::iota(frame.lut.begin(), frame.lut.end(), 0);
}

// Only pairs with close descriptors go into the estimate, and if they yield no model the frame
// gets the identity.
MotionModel estimateFrameTransform(MemoryManager* memory, const FrameTracker& tracker,
                                   ConstPlane<u8> luma) {
  std::vector<PointPair> pairs;
  for (const TrackedPoint& point : tracker.trackerTrackFrame(memory, luma)) {
    if (point.matchesWithin(kMatchDistance)) pairs.push_back(point.pair);
  }
  return estimateMotionModel(pairs, luma.size()).modelOrIdentity();
}

void registerTo(MemoryManager* memory, const Frame& anchor, std::vector<Frame*> frames) {
  // Takes the anchor out by its address, from a list passed by value, so the caller's list keeps
  // it.
  std::erase(frames, &anchor);
  const LumaHistogram anchorHistogram = histogramY(anchor.sampledLuma);
  const FrameTracker tracker(memory, anchor.sampledLuma);
  runParts(static_cast<int>(frames.size()), [&](int index) {
    Frame& frame = *frames[index];
    // The table has to be in place before withMatchedBrightness, which reads it from the frame.
    // Tracking then compares images of similar brightness.
    frame.lut = buildHistogramMatchLut(histogramY(frame.sampledLuma), anchorHistogram);
    const OwnedPlane<u8> matched = withMatchedBrightness(memory, frame.sampledLuma, frame);
    frame.model = estimateFrameTransform(memory, tracker, matched);
  });
}

}  // namespace

void registerFrames(Capture& capture) {
  const std::vector<Frame*> frames = framesWithWitness(capture);
  runParts(static_cast<int>(frames.size()), [&](int i) { sampleFrame(capture, *frames[i]); });
  if (!capture.isBurst()) return;

  registerTo(capture.memory, capture.frames[capture.registrationIndex()], frames);
  if (capture.traits.isA()) {
    printLine("%d", capture.registrationIndex());
    // Warps the mask by the reference's model, so it has to come after registerTo.
    capture.nnMask = alignedCopy(capture.memory, capture.nnMask, capture.reference());
  }
}

OwnedPlane<u8> withMatchedBrightness(MemoryManager* memory, ConstPlane<u8> luma,
                                     const Frame& frame) {
  const auto lookUp = [&lut = frame.lut](u8 value) { return lut[value]; };
  return mappedPlane<u8>(memory, lookUp, luma);
}

OwnedPlane<u8> alignedCopy(MemoryManager* memory, Plane<u8> plane, const Frame& frame) {
  OwnedPlane<u8> aligned = clonePlane(memory, plane);
  const Rect valid = warpImage(grayImageOf(plane), grayImageOf(aligned), frame.model);
  // The warp fills only the valid rectangle; around it the copy takes the plane's own samples,
  // unmoved.
  copyImageOutsideRect(plane, aligned, valid);
  return aligned;
}

}  // namespace lowlux
