// Blends planes by weights level by level, so that a seam is as wide as the detail that crosses
// it. Two families: i16 with weights in Q4 and i32 with weights in Q8. Weighted sums must stay
// within 31 and 50 bits, as they do for 21 inputs of 12 and 16 bits.
#pragma once

#include <span>
#include <vector>

#include "base/owned_plane.h"

namespace lowlux {

// Bytes in fixed point, each in the middle of its step: 16 v + 8 and 256 v + 128.
void widenPlaneQ4(ConstPlane<u8> src, Plane<i16> dst);
void widenPlaneQ8(ConstPlane<u8> src, Plane<i32> dst);

// The weighted mean plus a half, truncated toward zero; levels[0] where all weights are 0. Weights
// are not negative. `mean` may be one of the levels.
// Also: pyramidBlendLevels16, pyramidBlendLevels32.
template <typename T>
void pyramidBlendLevels(MemoryManager* memory, std::span<const ConstPlane<T>> levels,
                        std::span<const ConstPlane<T>> weights, Plane<T> mean);

// The levels of a full pyramid, whose top is at most 2 x 2: 9 for 500 x 375.
constexpr int pyramidDepth(Size size) {
  int depth = 1;
  for (; size.width > 2 || size.height > 2; size = size.halved()) ++depth;
  return depth;
}

// Planes of one size and their reductions.
template <typename T>
class Pyramids {
 public:
  // Level 0 is `planes` themselves, which must outlive this. There is at least that level.
  Pyramids(MemoryManager* memory, std::span<const ConstPlane<T>> planes, int depth);
  // Level 0 is `weights` widened to the family's fixed point.
  Pyramids(MemoryManager* memory, std::span<const ConstPlane<u8>> weights, int depth);

  int depth() const { return static_cast<int>(levels_.size()); }
  // That level of every plane.
  std::span<const ConstPlane<T>> level(int index) const { return levels_[index]; }

 private:
  void addLevelsUpTo(MemoryManager* memory, int depth);

  std::vector<OwnedPlane<T>> owned_;
  std::vector<std::vector<ConstPlane<T>>> levels_;
};

// The Laplacian blend of one or more inputs, each with its weights. From the top down, every
// input's detail is added to the expanded result so far, and those sums are blended. Fusions can
// share `weights`, whose depth is theirs.
template <typename T>
OwnedPlane<T> fusePyramid(MemoryManager* memory, std::span<const ConstPlane<T>> inputs,
                          const Pyramids<T>& weights);

// For weights that serve one fusion only.
template <typename T>
OwnedPlane<T> fusePyramid(MemoryManager* memory, std::span<const ConstPlane<T>> inputs,
                          std::span<const ConstPlane<u8>> weights, int depth) {
  return fusePyramid<T>(memory, inputs, Pyramids<T>(memory, weights, depth));
}

}  // namespace lowlux
