// Cuts the implausible parts from the mask of an upright face. All planes of a call have one size.
#pragma once

#include "base/memory/memory_manager.h"
#include "facemask/records.h"

namespace lowlux::facemask {

// `out` is the mask without the rows above the face from where it widens again, and without the
// short runs near the top. FaceMaskErrBadValue for different sizes.
FaceMaskStatus MaskTrimTopStrips(ConstMask mask, const Rect& face, MaskPlaneView out);

// The next two clear the mask's short runs first, and report FaceMaskErrExhausted when no piece is
// left. In this one `out` is that mask without the pieces that are far out, huge or high up; those
// off the face's middle lose their dark part, in the mask too. Both ends of `columns` count.
FaceMaskStatus MaskPruneComponents(MemoryManager* memory, MaskPlaneView mask, ConstMask grey,
                                   const Rect& face, Range columns, MaskPlaneView out);

// `out` is the mask as it came, without small pieces at the top and those beside the face.
// `columns` gets the first and last column of the largest piece kept, or else 0 and the width.
FaceMaskStatus MaskKeepFaceColumns(MemoryManager* memory, MaskPlaneView mask, const Rect& face,
                                   MaskPlaneView out, Range& columns);

}  // namespace lowlux::facemask
