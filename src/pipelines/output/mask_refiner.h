// The last colour and tone step: more contrast where the picture has texture and room for it.
#pragma once

#include "base/image.h"

namespace lowlux {

// Within these ranges no picture can overflow the refiner's 32-bit arithmetic.
// Also: initMaskRefineCtx.
struct RefinerSettings {
  int gain = 0;        // 0..51: a fifth of the highest weight
  int threshold = 0;   // 0..255: the level that the contrast pushes away from
  int contrast = 0;    // -100..100: added everywhere, on the scale of `gain`
  int brightness = 0;  // -100..100: the lift of the tone curve
  // What is left of `gain` next to clipped highlights, and next to black.
  int brightFloor = 0;
  int darkFloor = 0;
};

// Refines an NV12 or NV21 picture in place; its sides are multiples of 4, from 16. `edgeMask` is
// stretched over the picture: 255 gives the full weight, 0 none. Throws std::bad_alloc.
void refineMask(MemoryManager* memory, ImageRecord picture, ConstPlane<u8> edgeMask,
                const RefinerSettings& settings);

}  // namespace lowlux
