// Chooses points of the reference once and finds them in any number of frames, from any number of
// threads at a time.
#pragma once

#include <cfloat>

#include "gloaming/align/model.h"
#include "gloaming/align/models/matched_pairs.h"
#include "gloaming/align/points/detector.h"
#include "gloaming/align/tracking/lucas_kanade.h"

namespace lowlux::gloaming::align {

inline constexpr Result kUnsupportedScale = 5;

struct FeatureTracker {
  MemoryManager* memory = nullptr;
  int trackingScale = 1;  // or 4: points are chosen and sought in the quarter image first
  int maxPoints = 1500;
  LkSettings lk;
  Plane<const u8> sceneMask;
  std::optional<Rect> faceRect;

  // Written by DetectKeypoints.
  bool ready = false;
  bool tooFew = false;
  CowArray<Point<float>> points;  // at the tracking scale
  LkReference reference;
};

inline FeatureTracker FeatureTrackerCreate(MemoryManager* memory) {
  FeatureTracker tracker;
  tracker.memory = memory;
  return tracker;
}

// A frame as the tracker sees it. At a tracking scale of 4 a missing quarter image is made, and
// stays here.
struct TrackedImage {
  GrayMatrix luma;
  GrayMatrix quarter = {};
};

struct PointMatch {
  int queryIndex = -1;  // among the positions in the frame
  int trainIndex = -1;  // among the tracker's points
  int imageIndex = -1;
  float distance = FLT_MAX;
};

struct Tracks {
  CowArray<Point<float>> positions;  // of every point, at full size
  CowArray<PointMatch> matches;      // for those that were found
};

// Chooses the points and prepares their windows; there may be none. kInvalidArgument for an empty
// reference, kUnsupportedScale.
[[nodiscard]] Result DetectKeypoints(FeatureTracker& tracker, TrackedImage& reference,
                                     Selection selection);

// kInvalidArgument when the tracker has no points. One that is not ready leaves `tracks` alone.
[[nodiscard]] Result LkTrackPoints(const FeatureTracker& tracker, TrackedImage& frame,
                                   Tracks& tracks);

// The points that are found in the frame, both ends at full size.
MatchedPairs trackPairs(const FeatureTracker& tracker, TrackedImage& frame);

// A model stays the identity when too few points are found for it.
struct FrameMotion {
  Model frame;
  Model masked;         // of the points on the tracker's scene mask
  Result status = kOk;  // kImplausibleMotion when either fit fails
};

FrameMotion TrackFrameToReference(const FeatureTracker& tracker, TrackedImage& frame);

}  // namespace lowlux::gloaming::align
