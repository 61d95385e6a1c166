/*
 * Finds for each frame of a burst a brightness table and a motion model against the anchor, and
 * applies them to work-size planes on request. The anchor is sampled first, as both its histogram
 * and the tracker are built from it. Every other frame is then matched in brightness before it is
 * tracked. Still frames are only sampled.
 */
#include "pipelines/align/registration.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "base/log.h"
#include "base/map_in_parts.h"
#include "core/motion/trusted_motion.h"
#include "core/motion/warp.h"
#include "core/reduce/downscale.h"
#include "core/track/frame_tracker.h"

namespace lowlux {
namespace {

constexpr int kMatchDistance = 44;  // of a descriptor's 256 bits
// As a share of the picture's side. Two frames that move so far apart still have a quarter of it in
// common, and the common part is what the last stage enlarges.
constexpr double kFarthestMove = 3.0 / 8;

// The pointers lead into capture.frames, so that list must not grow or shrink while they are in
// use.
std::vector<Frame*> framesWithWitness(Capture& capture) {
  std::vector<Frame*> frames;
  for (Frame& frame : capture.frames) frames.push_back(&frame);
  if (capture.motionWitness) frames.push_back(&*capture.motionWitness);
  return frames;
}

void sampleFrame(const Capture& capture, Frame& frame) {
  frame.sampledLuma = OwnedPlane<u8>(capture.memory, capture.workSize());
  downscaleLumaBy8(lumaOf(frame.image), frame.sampledLuma);
  // The identity table: until a frame is matched, withMatchedBrightness returns its luma
  // unchanged.
  std::iota(frame.lut.begin(), frame.lut.end(), 0);
}

// At a work size of 400 by 300, a corner may move by 150 across and 112.5 down. One corner beyond
// that rejects the whole model.
bool staysInView(const MotionModel& model, Size size) {
  return std::ranges::all_of(cornersOf(size), [&](Position corner) {
    const Position moved = model.map(corner);
    return std::abs(moved.x - corner.x) <= kFarthestMove * size.width &&
           std::abs(moved.y - corner.y) <= kFarthestMove * size.height;
  });
}

MotionModel estimateFrameTransform(MemoryManager* memory, const FrameTracker& tracker,
                                   ConstPlane<u8> luma) {
  std::vector<PointPair> pairs;
  for (const TrackedPoint& point : tracker.trackerTrackFrame(memory, luma)) {
    if (point.matchesWithin(kMatchDistance)) pairs.push_back(point.pair);
  }
  const MotionModel model = trustedMotion(pairs, luma.size());
  return staysInView(model, luma.size()) ? model : MotionModel{};
}

void sampleFrames(const Capture& capture, const std::vector<Frame*>& frames) {
  for (Frame* frame : frames) sampleFrame(capture, *frame);
}

void registerTo(const Capture& capture, const Frame& anchor, const std::vector<Frame*>& others) {
  MemoryManager* const memory = capture.memory;
  const LumaHistogram anchorHistogram = histogramY(anchor.sampledLuma);
  std::optional<FrameTracker> tracker;
  // The tracker needs only the anchor, so it can be built while the others are sampled. It is
  // optional because it is constructed inside the lambda.
  runTogether([&] { tracker.emplace(memory, anchor.sampledLuma); },
              [&] { sampleFrames(capture, others); });
  // Each part writes to its own frame only and shares the tracker and the anchor's histogram for
  // reading.
  runParts(static_cast<int>(others.size()), [&](int index) {
    Frame& frame = *others[index];
    // The table must be stored first, because withMatchedBrightness reads it from the frame.
    // Tracking then compares pictures of similar brightness.
    frame.lut = buildHistogramMatchLut(histogramY(frame.sampledLuma), anchorHistogram);
    const OwnedPlane<u8> matched = withMatchedBrightness(memory, frame.sampledLuma, frame);
    frame.model = estimateFrameTransform(memory, *tracker, matched);
  });
}

}  // namespace

void registerFrames(Capture& capture) {
  std::vector<Frame*> frames = framesWithWitness(capture);
  if (!capture.isBurst()) return sampleFrames(capture, frames);

  Frame& anchor = capture.frames[capture.anchorIndex()];
  sampleFrame(capture, anchor);
  // Left out of the list, the anchor keeps its identity table and motion.
  std::erase(frames, &anchor);
  registerTo(capture, anchor, frames);
  if (capture.traits.road.printsAnchor) printLine("%d", capture.anchorIndex());
  // Needs the reference's model, so it waits until registerTo is done. If the reference is the
  // anchor, that model is the identity.
  if (!capture.personScore.empty()) {
    capture.personScore = alignedCopy(capture.memory, capture.personScore, capture.reference());
  }
}

OwnedPlane<u8> withMatchedBrightness(MemoryManager* memory, ConstPlane<u8> luma,
                                     const Frame& frame) {
  OwnedPlane<u8> matched(memory, luma.size());
  mapInParts(
      matched, [&lut = frame.lut](u8 value) { return lut[value]; }, luma);
  return matched;
}

OwnedPlane<u8> alignedCopy(MemoryManager* memory, ConstPlane<u8> plane, const Frame& frame) {
  OwnedPlane<u8> aligned = clonePlane(memory, plane);
  // The warp reports which part the frame covers; outside it, the pixels are taken from the plane
  // again, whatever the warp left there.
  const Rect valid = warpImage(readOnlyGrayImageOf(plane), grayImageOf(aligned), frame.model);
  copyImageOutsideRect(plane, aligned, valid);
  return aligned;
}

}  // namespace lowlux
