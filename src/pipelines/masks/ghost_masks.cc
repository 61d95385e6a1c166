#include "pipelines/masks/ghost_masks.h"

#include <vector>

#include "base/parallel.h"
#include "core/fusion/ghost_detector.h"
#include "pipelines/masks/ghost_frame_mask.h"
#include "pipelines/masks/ghost_scene.h"
#include "pipelines/masks/select_ghost_regions.h"

namespace lowlux {
namespace {

// As the baseline, the merged frame must be cheaper than the frame below it by more than this.
constexpr int kCostMargin = 10;

bool isOverexposed(ConstPlane<u8> luma) {
  constexpr u8 kBrightAbove = 224;
  constexpr float kLargestShare = 0.17f;
  int bright = 0;
  forEachSample([&bright](u8 level) { bright += level > kBrightAbove; }, luma);
  return static_cast<float>(bright) / static_cast<float>(luma.size().area()) > kLargestShare;
}

GhostRegions regionsAgainst(int baseline, const GhostScene& scene, GhostDetector& detector) {
  detector.ghostDetectSetReference(baseline);
  std::vector<OwnedPlane<u8>> masks(scene.frames.size());
  runParts(scene.frameCount(), [&](int k) {
    masks[k] = k == baseline ? OwnedPlane<u8>(scene.memory, scene.size(), 0)
                             : ghostFrameMask(scene, k, baseline, detector.ghostDetectGetMap(k));
  });
  return selectGhostRegions(scene, masks);
}

// Ghosts are whatever differs from a baseline, and either of the two brightest frames can be it.
// The darker is tried first: it often turns out so cheap that the other cannot win.
GhostRegions findGhostRegions(const Capture& capture, const Rect& area) {
  const GhostScene scene(capture, area);
  std::vector<ConstPlane<u8>> lumas;
  for (const GhostScene::View& frame : scene.frames) lumas.push_back(frame.mappedLuma);
  GhostDetector detector(capture.memory, lumas, scene.motion);

  GhostRegions darker = regionsAgainst(capture.refIndex - 1, scene, detector);
  if (darker.cost <= kCostMargin || isOverexposed(capture.reference().work.luma)) return darker;
  GhostRegions merged = regionsAgainst(capture.refIndex, scene, detector);
  if (merged.cost + kCostMargin < darker.cost) return merged;
  return darker;
}

}  // namespace

void markGhostRegions(Capture& capture) {
  capture.regionOwner = OwnedPlane<u8>(capture.memory, capture.workSize(), kNoOwner);
  if (capture.isBurst() && capture.belowReference()) {
    const Rect area = ghostSearchArea(capture.motionBuffer);
    if (!area.empty()) {
      copyPlane(findGhostRegions(capture, area).owner.view(), capture.regionOwner.crop(area));
    }
  }
}

}  // namespace lowlux
