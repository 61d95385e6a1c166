/*
 * Follows points of a reference into other frames and fits models to the pairs. DetectKeypoints
 * has to come first: it chooses the points and stores them with their prepared windows in the
 * tracker, which the other calls only read. Points are kept at the tracking scale and found
 * positions at full size, both in whole-image coordinates; cropped coordinates exist only on the
 * way into and out of the Lucas-Kanade code.
 */
#include "gloaming/align/tracking/feature_tracker.h"

#include "gloaming/align/models/checked_fits.h"
#include "gloaming/align/types/reductions.h"
#include "gloaming/align/types/scene_labels.h"

namespace lowlux::gloaming::align {
namespace {

// Images are cropped by a window, so that the margin that windows reach into is real picture.
GrayMatrix cropped(GrayMatrix image, Size window) {
  AlignMatrixAdjustRoi(image, -Margins::around(window));
  return image;
}

// Has to match the crop above. Both scales are cropped by the same number of their own pixels, so
// one offset serves points in the quarter image and positions at full size.
Point<float> cropOffsetOf(const FeatureTracker& tracker) {
  return {static_cast<float>(tracker.lk.window.width),
          static_cast<float>(tracker.lk.window.height)};
}

const GrayMatrix& atTrackingScale(const FeatureTracker& tracker, TrackedImage& frame) {
  if (tracker.trackingScale == 1) return frame.luma;
  if (frame.quarter.empty()) frame.quarter = QuarterDown(tracker.memory, frame.luma.plane());
  return frame.quarter;
}

LkImages imagesOf(const FeatureTracker& tracker, TrackedImage& frame) {
  const Size window = tracker.lk.window;
  // The first image is the one at the tracking scale. The second is the full-size one for
  // refining, and stays empty when the first is already full size.
  return {cropped(atTrackingScale(tracker, frame), window),
          tracker.trackingScale == 1 ? GrayMatrix() : cropped(frame.luma, window)};
}

void PrepareReferenceData(FeatureTracker& tracker, const LkImages& images) {
  const Size size = images.image.size();
  // The crop may leave nothing to track in. The points go too, so that they still match the
  // prepared windows one to one.
  if (size.width < 2 || size.height < 2) tracker.points.Clear();
  std::vector<Point<float>> inCrop;
  for (const Point<float> point : tracker.points) inCrop.push_back(point - cropOffsetOf(tracker));
  tracker.reference = LkPrepareReference(tracker.memory, images, inCrop, tracker.lk);
}

}  // namespace

Result DetectKeypoints(FeatureTracker& tracker, TrackedImage& reference, Selection selection) {
  // Returns before ready is cleared, so an empty image leaves an earlier reference in use. A wrong
  // scale, below, does not.
  if (reference.luma.empty()) return kInvalidArgument;
  tracker.ready = false;
  if (tracker.trackingScale != 1 && tracker.trackingScale != 4) return kUnsupportedScale;

  DetectorParams params = DetectorParamsInit(tracker.memory, tracker.maxPoints);
  params.mask = tracker.sceneMask;
  params.faceRect = tracker.faceRect;
  const Detection detection =
      DetectReferenceCorners(params, atTrackingScale(tracker, reference).plane(), selection);
  tracker.tooFew = detection.tooFew;
  tracker.points.Clear();
  for (const Keypoint& keypoint : detection.keypoints) tracker.points.Append(keypoint.position());
  // Reads the points just stored and may clear them, so ready is set only afterwards.
  PrepareReferenceData(tracker, imagesOf(tracker, reference));
  tracker.ready = true;
  return kOk;
}

Result LkTrackPoints(const FeatureTracker& tracker, TrackedImage& frame, Tracks& tracks) {
  if (!tracker.ready) return kOk;
  CowArray<TrackedPoint> tracked;
  const Result result = LkTrackPyramid(tracker.memory, imagesOf(tracker, frame), tracker.reference,
                                       tracker.lk, tracked);
  if (result != kOk) return result;
  // Replaced only once tracking has succeeded; on failure the caller's tracks stay as they were.
  tracks = {};
  for (int i = 0; i < tracked.size(); ++i) {
    // Lost points get a position too, so that index i means the same point in both lists. Only the
    // matches tell which were found.
    tracks.positions.Append(tracked[i].position + cropOffsetOf(tracker));
    if (tracked[i].found) tracks.matches.Append({i, i, -1, tracked[i].error});
  }
  return kOk;
}

MatchedPairs trackPairs(const FeatureTracker& tracker, TrackedImage& frame) {
  Tracks tracks;
  // A failure, a tracker that is not ready and a frame without any found point all give an empty
  // list.
  if (LkTrackPoints(tracker, frame, tracks) != kOk) return {};
  MatchedPairs pairs;
  for (const PointMatch& match : tracks.matches) {
    // Only the source needs scaling: at a scale of 4, point (100, 50) becomes (400, 200), while
    // the tracked position is already at full size.
    pairs.Append({tracker.points[match.trainIndex] * tracker.trackingScale,
                  tracks.positions[match.queryIndex]});
  }
  return pairs;
}

FrameMotion TrackFrameToReference(const FeatureTracker& tracker, TrackedImage& frame) {
  const PointSetList settings;
  const MatchedPairs pairs = trackPairs(tracker, frame);
  const Size size = frame.luma.size();
  FrameMotion motion;
  // Without a mask the masked model keeps its initial value. With one, points labelled as face are
  // left out of it.
  if (!tracker.sceneMask.empty()) {
    const MatchedPairs masked = filtered(pairs, [&](const MatchedPair& pair) {
      return labelAt(tracker.sceneMask, pair.source) == Label::kMasked;
    });
    FitGlobalModel(settings, masked, size, motion.masked, motion.status, true);
  }
  // Uses all pairs, those on the mask included.
  FitGlobalModel(settings, pairs, size, motion.frame, motion.status, false);
  return motion;
}

}  // namespace lowlux::gloaming::align
