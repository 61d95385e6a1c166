// Pyramidal Lucas-Kanade tracking: each point's window is slid downhill over a frame, coarse to
// fine, until it matches the reference's.
#pragma once

#include "base/result.h"
#include "gloaming/align/tracking/reference_patches.h"
#include "gloaming/align/types/align_matrix.h"

namespace lowlux::gloaming::align {

struct LkSettings {
  Size window{21, 21};
  int maxLevel = 3;
  int maxCount = 30;            // steps on one level, at most
  double epsilon = 0.01;        // pixels; a step no longer than this is the last
  float minEigenvalue = 1e-4f;  // a window with less texture cannot be followed
  bool refinesAtFullSize = true;
  bool reportsEigenvalues = false;
};

struct TrackedPoint {
  Point<float> position;
  bool found = true;
  float error = 0;  // the window's smallest eigenvalue, if the settings ask for that
};

// What is tracked in. At a tracking scale of 4, `image` is a quarter of `fullSize` in each
// direction; at 1 there is no `fullSize`. Both are cropped by a window on every side.
struct LkImages {
  GrayMatrix image;
  GrayMatrix fullSize = {};
};

struct LkReference {
  std::vector<LevelPatches> levels;  // finest first
  LevelPatches fullSize;
};

// The image and up to `maxLevel` halvings that are larger than the window, each with a margin of
// the window's size. With `reuse`, an image that has that margin is not copied.
AlignMatrixArray LkBuildPyramid(MemoryManager* memory, const GrayMatrix& image, Size window,
                                int maxLevel, Border border = Border::kMirror, bool reuse = true);

// `points` are in the pixels of `images.image`.
LkReference LkPrepareReference(MemoryManager* memory, const LkImages& images,
                               std::span<const Point<float>> points, const LkSettings& settings);

// Moves the estimates of some points to where their windows match `image` best. Where `isDecisive`,
// a point that cannot be followed is lost; elsewhere it just stays.
void LkSolvePoint(ConstPlane<u8> image, const LevelPatches& patches, const LkSettings& settings,
                  bool isDecisive, Range points, std::span<TrackedPoint> tracked);

// The positions are in the pixels of `fullSize`, if there is one. The images have the sizes of the
// reference's. kInvalidArgument for no points or a window below 2 x 2.
[[nodiscard]] Result LkTrackPyramid(MemoryManager* memory, const LkImages& frame,
                                    const LkReference& reference, const LkSettings& settings,
                                    CowArray<TrackedPoint>& tracked);

}  // namespace lowlux::gloaming::align
