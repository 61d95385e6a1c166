// All that tracking needs of the reference, worked out once for every frame to use.
#pragma once

#include <span>

#include "base/owned_plane.h"
#include "gloaming/align/tracking/window.h"

namespace lowlux::gloaming::align {

// Sums over a window, of products with its Scharr slopes, are scaled by this.
inline constexpr float kSumScale = 1.f / (1 << 20);

// The sums of the products of a window's slopes.
struct PatchTensor {
  float xx = 0;
  float xy = 0;
  float yy = 0;
  float determinant = 0;
  float minEigenvalue = 0;  // per sample
};

// The windows around the points at one scale. Row i of each plane is point i's, in the layout.
// Columns beyond the image's sides are 0, and so is all of a window that has no place.
struct LevelPatches {
  WindowLayout layout;
  std::vector<Point<float>> points;
  OwnedPlane<i16> intensities;  // in Q5
  OwnedPlane<i16> dx;
  OwnedPlane<i16> dy;
  std::vector<PatchTensor> tensors;
};

// `image` is at least 2 x 2 and has a margin of the window's size.
LevelPatches PrecomputeReferencePatches(MemoryManager* memory, ConstPlane<u8> image,
                                        std::vector<Point<float>> points, Size window);

}  // namespace lowlux::gloaming::align
