// A soft face mask without a graph cut: the polygon of the landmarks, and what can be reached from
// it over colours of skin.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// The points go round the face: the jaw from 0 over the chin at 3 to 6, then the brows. The image
// converts to 4:4:4 and has the mask's size. FaceMaskErrBadValue for fewer than 7 points,
// FaceMaskErrEmptyGrid for a rectangle without pixels, FaceMaskErrNoSkin when no colour may be
// skin.
FaceMaskStatus FaceMaskBuildFromLandmarks(MemoryManager* memory, const MaskImage& image,
                                          const FaceMaskFaceInfo& face, MaskPlaneView mask);

}  // namespace lowlux::facemask
