/*
 * Turns a grey image into a list of corners to follow. A segment test finds them at a threshold
 * that drops for dark pictures; then they are either spread over the image, split by the mask, or
 * cut to a given count. Both ways suppress weak neighbours before sharing points out over an 8 x 8
 * grid, because suppression needs reading order and the sharing sorts by strength. Lists that are
 * short enough already skip both steps.
 */
#include "gloaming/align/points/detector.h"

#include "gloaming/align/points/fast_corners.h"
#include "gloaming/align/points/selection.h"
#include "gloaming/align/types/align_matrix.h"
#include "gloaming/align/types/scene_labels.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kGridSide = 8;
constexpr int kSpreadTarget = 200;  // with a mask, half of them for the face
constexpr int kMaxCandidates = 20000;
constexpr int kMaxCandidatesPerLabel = 1000;
constexpr int kCountedWindow = 31;
constexpr int kFewSurvivors = 30;
// A Harris window of 7 pixels is read up to 7 / 2 + 1 = 4 pixels from its corner, while a corner
// may lie only 3 pixels from the edge.
constexpr Size kHarrisReach{4, 4};

struct Windows {
  int wide;
  int narrow;
};

Windows suppressionWindowsFor(Size image) {
  return std::min(image.width, image.height) < 500 ? Windows{15, 7} : Windows{31, 15};
}

Keypoints thinned(Keypoints corners, int maxCandidates, int window) {
  // Must keep reading order, which the suppression searches by. Ties with the weakest stay, so
  // slightly more than maxCandidates may pass.
  RetainBest(corners, maxCandidates, true);
  SuppressNonMaxima(corners, window);
  return corners;
}

// The scale comes from the heights alone and serves both axes: with a mask 480 high and an image
// 1920 high, a left side at 100 moves to 400. The mask must not be empty.
Rect faceAreaOf(const DetectorParams& params, Size image) {
  if (!params.faceRect) return Rect::of(image);
  const float scale = static_cast<float>(image.height) / params.mask.height;
  const auto scaled = [&](int at) { return truncateTo<int>(scale * at); };
  const Rect& face = *params.faceRect;
  return {scaled(face.left), scaled(face.top), scaled(face.right), scaled(face.bottom)};
}

// Corners compete only with those on the same value of the mask.
Keypoints spreadByMask(const DetectorParams& params, ConstPlane<u8> image,
                       const Keypoints& corners) {
  const auto survivorsOn = [&](Label label, int window) {
    const auto hasLabel = [&](const Keypoint& corner) {
      return labelAt(params.mask, corner.position(), image.size()) == label;
    };
    return thinned(filtered(corners, hasLabel), kMaxCandidatesPerLabel, window);
  };
  const Windows windows = suppressionWindowsFor(image.size());
  Keypoints chosen = survivorsOn(Label::kNone, windows.wide);
  chosen.AppendRange(survivorsOn(Label::kMasked, windows.narrow));
  // Joining two lists breaks reading order, so this has to follow the suppression.
  DistributeOverGrid(chosen, image, kGridSide, kSpreadTarget / 2);

  Keypoints face = survivorsOn(Label::kFace, windows.narrow);
  // One strong corner from each of 64 cells leaves at least 36 of the 100 places to the next best.
  distributeOverArea(face, image, faceAreaOf(params, image.size()), kGridSide, kSpreadTarget / 2,
                     1);
  chosen.AppendRange(face);
  return chosen;
}

Detection selectSpread(const DetectorParams& params, ConstPlane<u8> image, Keypoints corners) {
  FilterByBorder(corners, image.size(), params.edgeThreshold);
  if (corners.size() <= kSpreadTarget) return {corners};
  if (!params.mask.empty()) return {spreadByMask(params, image, corners)};
  corners = thinned(corners, kMaxCandidates, suppressionWindowsFor(image.size()).wide);
  DistributeOverGrid(corners, image, kGridSide, kSpreadTarget);
  return {corners};
}

Detection selectCounted(int count, ConstPlane<u8> image, Keypoints corners) {
  if (corners.size() <= count) return {corners, corners.size() < count};
  corners = thinned(corners, 100 * count, kCountedWindow);
  // Taken before the grid shares them out: many corners crowded into a few spots also count as too
  // few.
  const bool tooFew = corners.size() < kFewSurvivors;
  DistributeOverGrid(corners, image, kGridSide, count);
  return {corners, tooFew};
}

}  // namespace

int ChooseFastThreshold(ConstPlane<u8> image) {
  constexpr int kStep = 8;
  constexpr int kDarkBelow = 30;
  int samples = 0, dark = 0;
  for (int y = 0; y < image.height - kStep; y += kStep) {
    for (int x = 0; x < image.width - kStep; x += kStep) {
      ++samples;
      dark += image.at(x, y) < kDarkBelow;
    }
  }
  // An image of 8 pixels or less on a side gives no samples, hence a share of 0 and a threshold of
  // 20. With 60 dark samples of 108 the share is 0.56 and the threshold 10.
  const float darkShare = static_cast<float>(dark) / std::max(samples, 1);
  return darkShare > 0.7 ? 5 : darkShare > 0.5 ? 10 : 20;
}

Detection DetectAndSelectCorners(const DetectorParams& params, ConstPlane<u8> image, int threshold,
                                 Selection selection) {
  if (image.empty() || params.levelCount > 1) return {};
  const Keypoints corners = DetectFast(threshold, true, image);
  const GrayMatrix padded = copyWithMargin(params.memory, image, kHarrisReach, Border::kMirror);
  return selection == Selection::kSpread
             ? selectSpread(params, padded.plane(), corners)
             : selectCounted(params.maxFeatures, padded.plane(), corners);
}

Detection DetectReferenceCorners(const DetectorParams& params, ConstPlane<u8> image,
                                 Selection selection) {
  if (image.empty()) return {};
  Detection found = DetectAndSelectCorners(params, image, ChooseFastThreshold(image), selection);
  // The fill leaves tooFew as it was. It also evens out the nine cells: for 250 points each gets
  // 27, so 243 come back.
  if (selection == Selection::kCounted && found.keypoints.size() < params.maxFeatures) {
    FillGridRandom(image, found.keypoints, params.maxFeatures, {3, 3});
  }
  return found;
}

}  // namespace lowlux::gloaming::align
