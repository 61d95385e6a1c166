// Masks for a stream of pictures, in 4:2:0 or 4:2:2. No call throws.
#pragma once

#include "facemask/face_mask.h"

namespace lowlux::facemask {

// Like FaceMaskRun, but on a copy 360 pixels wide, and each face starts from its mask and colours
// of the last frame. A face that has gone fades out. FaceMaskErrState for more than 20 faces; an
// empty list forgets them all, and is FaceMaskErrEmptyList.
[[nodiscard]] FaceMaskStatus FaceMaskRunTracked(FaceMaskContext& context, const MaskImage& image,
                                                const FaceMaskFaceList& faces, MaskPlaneView& mask);

// Forgets one face; FaceMaskErrState when there is no such slot.
FaceMaskStatus FaceMaskSlotRelease(FaceMaskContext& context, std::size_t slot);
// Forgets all faces and the last skin map.
void FaceMaskResetSlots(FaceMaskContext& context);

// How like skin each pixel's colour is; not for planar 4:2:0. The mask is a whole fraction of the
// image with its pitch rounded up to four; a view without data is given up to 512 x 512 pixels.
[[nodiscard]] FaceMaskStatus FaceMaskSkinMap(FaceMaskContext& context, const MaskImage& image,
                                             MaskPlaneView& mask);
// The same, blended with the last such map in favour of the lower value.
[[nodiscard]] FaceMaskStatus FaceMaskSkinMapSmoothed(FaceMaskContext& context,
                                                     const MaskImage& image, MaskPlaneView& mask);

}  // namespace lowlux::facemask
