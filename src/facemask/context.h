// What a handle keeps between calls, and the checks that its entries share.
#pragma once

#include <vector>

#include "facemask/face_mask.h"
#include "facemask/raster/raster.h"
#include "facemask/video/track.h"

namespace lowlux::facemask {

struct FaceMaskContext {
  MemoryManager* memory = nullptr;
  int scaleWeight = 0;  // no caller sets it; see FaceMaskScaleForFace
  // The planes given to callers who brought none. Their views may outlast later calls.
  std::vector<MaskRaster<>> ownedMasks{};
  Track track{};

  MaskPlaneView lendMask(Size size) {
    return ownedMasks.emplace_back(MaskPlaneViewAlloc(memory, size));
  }
};

// FaceMaskErrFormat unless it is 4:2:0 or 4:2:2, FaceMaskErrNull when it lacks a plane.
FaceMaskStatus checkPicture(const MaskImage& image);
// Whether the caller's mask is the same whole fraction of the picture in both directions.
bool fitsPicture(MaskPlaneView mask, Size picture);
// The size at which a face of that width has 70 pixels, but no larger than the picture.
Size maskSizeFor(Size picture, i64 widestFace);

}  // namespace lowlux::facemask
