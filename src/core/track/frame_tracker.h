// Picks well-textured points on a burst's anchor and finds them again in the others.
#pragma once

#include <span>
#include <vector>

#include "core/track/corners.h"
#include "core/track/patch_descriptor.h"
#include "core/track/point_follower.h"
#include "core/track/point_pair.h"

namespace lowlux {

struct TrackedPoint {
  static constexpr int kLost = -1;

  PointPair pair;      // in pixels, found to 1/16 of one; a lost point has not moved
  int status = kLost;  // the Hamming distance between the two positions' descriptors, 0..256

  bool matchesWithin(int distance) const { return status != kLost && status <= distance; }

  friend constexpr bool operator==(const TrackedPoint&, const TrackedPoint&) = default;
};

// Also: trackerCreate, setupFrameTracker, buildFrameTracker.
class FrameTracker {
 public:
  // Keeps its own copy of the anchor. The grid is turned so that its longer side follows the
  // picture's. A flat or tiny picture has no points.
  FrameTracker(MemoryManager* memory, ConstPlane<u8> anchor, CornerGrid grid = {});

  std::span<const Corner> points() const { return points_; }

  // One result for each of points(). The frame has the anchor's size and brightness. The search
  // starts at a quarter of that size, or an eighth above 1280 x 720 pixels. Several threads may
  // track at once.
  std::vector<TrackedPoint> trackerTrackFrame(MemoryManager* memory, ConstPlane<u8> frame) const;

 private:
  std::vector<AnchorLevel> levels_;
  std::vector<Corner> points_;
  std::vector<PatchDescriptor> descriptors_;
};

}  // namespace lowlux
