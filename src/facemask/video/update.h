// The mask of a face that is being followed: only a band around a known mask is decided anew.
#pragma once

#include "facemask/colour/colour_bins.h"

namespace lowlux::facemask {

// With an earlier mask of the crop's size, the saved model adds to the face's colours and stands
// for the background's; it has modelBinsFor(crop.format) bins (FaceMaskErrNull without tables,
// FaceMaskErrBadValue for other sizes). When `earlier` has no data, the face's first mask serves.
FaceMaskStatus FaceMaskUpdateForFace(MemoryManager* memory, const MaskImage& crop,
                                     const FaceMaskFaceInfo& face, ConstMask earlier,
                                     const MaskColourHistogramPairSet& saved, MaskPlaneView mask);

}  // namespace lowlux::facemask
