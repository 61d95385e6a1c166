// Turn a mask into a trimap, in place: a band around the edge of its 255 pixels becomes undecided.
#pragma once

#include "base/memory/memory_manager.h"
#include "facemask/records.h"

namespace lowlux::facemask {

// The band is a cross on each edge pixel. Where the face meets the border it is arm + 1 rows or
// `arm` columns deep, in the second form 5 of either. FaceMaskErrBadValue unless both sides of the
// mask exceed the arm.
FaceMaskStatus MaskTrimapBand(MemoryManager* memory, MaskPlaneView mask, int arm);
FaceMaskStatus MaskTrimapBand4(MemoryManager* memory, MaskPlaneView mask);

// The band is the pixels whose signed distance d from the edge has -width < d <= width.
void MaskTrimapFromDistance(MemoryManager* memory, MaskPlaneView mask, int width);

}  // namespace lowlux::facemask
