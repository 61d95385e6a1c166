/*
 * Keeps the anchor as a pyramid of samples with gradients, picks corners on its full-size level
 * and describes the patch around each. A later frame is halved to the same depth, followPoint
 * looks for each corner in it, and the descriptors at both ends are compared. Points, descriptors
 * and results share one index. Tracking only reads what the constructor stored.
 */
#include "core/track/frame_tracker.h"

#include <utility>

#include "kernels/pyramid.h"

namespace lowlux {
namespace {

std::size_t levelsFor(Size size) { return size.area() > 1280 * 720 ? 4 : 3; }

OwnedPlane<u8> halfOf(MemoryManager* memory, ConstPlane<u8> fine) {
  OwnedPlane<u8> coarse(memory, {fine.width / 2, fine.height / 2});
  pyramidReduce<u8>(fine, coarse, {.border = Border::kRepeat, .truncates = true});
  return coarse;
}

AnchorLevel levelOf(MemoryManager* memory, OwnedPlane<u8> samples) {
  Gradients gradients = sobelGradients(memory, samples);
  return {std::move(samples), std::move(gradients)};
}

// A 5 x 4 grid becomes 4 x 5 on a 720 x 1280 picture; on a square one it stays.
CornerGrid turnedFor(Size size, CornerGrid grid) {
  const bool crosswise =
      grid.cols > grid.rows ? size.height > size.width : size.width > size.height;
  if (crosswise) std::swap(grid.cols, grid.rows);
  return grid;
}

}  // namespace

FrameTracker::FrameTracker(MemoryManager* memory, ConstPlane<u8> anchor, CornerGrid grid) {
  levels_.push_back(levelOf(memory, clonePlane(memory, anchor)));
  // This reference holds only until levels_ grows, so the corners are found before the coarser
  // levels are added.
  const Gradients& gradients = levels_[0].gradients;
  points_ = detectCorners(memory, gradients.x, gradients.y, turnedFor(anchor.size(), grid));
  // A picture with a corner is large enough for every level.
  if (points_.empty()) return;

  for (const Corner& point : points_) {
    descriptors_.push_back(computePatchDescriptor(anchor, point.x, point.y));
  }
  while (levels_.size() < levelsFor(anchor.size())) {
    levels_.push_back(levelOf(memory, halfOf(memory, levels_.back().samples)));
  }
}

std::vector<TrackedPoint> FrameTracker::trackerTrackFrame(MemoryManager* memory,
                                                          ConstPlane<u8> frame) const {
  std::vector<OwnedPlane<u8>> coarseLevels;
  // These are views: coarseLevels owns the halved samples and has to last until the final point is
  // followed.
  std::vector<Plane<const u8>> pyramid{frame};
  while (pyramid.size() < levels_.size()) {
    pyramid.push_back(coarseLevels.emplace_back(halfOf(memory, pyramid.back())));
  }

  constexpr int kBits = Displacement::kFractionBits;
  constexpr float kUnit = 1.0f / (1 << kBits);
  std::vector<TrackedPoint> tracked(points_.size());
  for (std::size_t i = 0; i < points_.size(); ++i) {
    const int x = points_[i].x;
    const int y = points_[i].y;
    const auto found = followPoint(levels_, pyramid, x, y);
    const auto [dx, dy] = found.value_or(Displacement{});
    tracked[i].pair = {static_cast<float>(x), static_cast<float>(y), x + dx * kUnit,
                       y + dy * kUnit};
    if (!found) continue;
    // The shift rounds down to a whole pixel: a dx of -24 moves the point by -1.5 pixels, and the
    // descriptor is taken at x - 2.
    const auto descriptor = computePatchDescriptor(frame, x + (dx >> kBits), y + (dy >> kBits));
    tracked[i].status = hammingDistance256(descriptors_[i], descriptor);
  }
  return tracked;
}

}  // namespace lowlux
