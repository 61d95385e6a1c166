#pragma once

#include "base/image.h"
#include "base/owned_plane.h"

namespace lowlux {

// A frame at work size: halved three times, rounding up.
struct ReducedFrame {
  OwnedPlane<i16> lumaQ4;  // level 3 of the luma's pyramid
  OwnedPlane<u8> luma;     // its whole part
  OwnedPlane<u8> u;
  OwnedPlane<u8> v;
};

// Reduces an NV12 or NV21 frame of even width and height in one pass; the levels on the way are
// not kept.
ReducedFrame prepareFrameChroma(MemoryManager* memory, const ImageRecord& frame);

}  // namespace lowlux
