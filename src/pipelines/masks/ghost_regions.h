// A ghost region is filled from one frame alone, its owner: mixing frames there would show a
// moving thing twice.
#pragma once

#include "base/plane_ops.h"
#include "pipelines/capture.h"

namespace lowlux {

// On ghost regions a mask of `frame` becomes 255 where that frame is the owner, and 0 where
// another is. Elsewhere it stays.
inline void applyGhostRegions(ConstPlane<u8> regionOwner, int frame, Plane<u8> mask) {
  const auto adjusted = [self = static_cast<u8>(frame)](u8 value, u8 owner) -> u8 {
    const u8 onRegion = owner == self ? 255 : 0;
    return owner == kNoOwner ? value : onRegion;
  };
  mapSamples(mask, adjusted, mask, regionOwner);
}

// The same for every frame's weights.
inline void adjustWeightsByGhostMaps(Capture& capture, OwnedPlane<u8> Frame::*weights) {
  for (int k = 0; k < capture.activeCount(); ++k) {
    applyGhostRegions(capture.regionOwner, k, capture.frames[k].*weights);
  }
}

}  // namespace lowlux
