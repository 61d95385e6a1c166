// The mask of one face in its crop.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// Writes 255 on the face and its neck, graded values on the forehead and 0 elsewhere; after a
// failure the mask is undefined. The crop is packed 4:2:2 or BGR, and the mask has its size. For a
// face that is being tracked, its oval gives no samples of colour, and the forehead is not graded.
FaceMaskStatus FaceMaskBuildForFace(MemoryManager* memory, const MaskImage& crop,
                                    const FaceMaskFaceInfo& face, MaskPlaneView mask,
                                    bool tracking);

}  // namespace lowlux::facemask
