#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// Marks the face's rectangle, on its inside, and its points in green, `thickness` pixels wide.
// FaceMaskErrFormat unless the image converts to BGR and back.
FaceMaskStatus MaskImageDrawFace(MemoryManager* memory, MaskImage image,
                                 const FaceMaskFaceInfo& face, int thickness);

}  // namespace lowlux::facemask
