#pragma once

#include <span>

#include "pipelines/masks/ghost_scene.h"

namespace lowlux {

struct GhostRegions {
  OwnedPlane<u8> owner;  // a frame's index, or kNoOwner
  int cost = 0;          // of filling each region from its cheapest frame
};

// A region is a connected area of the frames' ghost masks taken together; the baseline's mask is
// all 0. Each of its pixels goes to the best-exposed frame that has no ghost there, unless filling
// the whole region from one frame costs less.
GhostRegions selectGhostRegions(const GhostScene& scene,
                                std::span<const OwnedPlane<u8>> ghostMasks);

}  // namespace lowlux
