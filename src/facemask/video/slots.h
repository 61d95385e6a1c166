// One frame's faces, each in its slot of the context. Image, faces and plane are at working size.
#pragma once

#include "facemask/context.h"
#include "facemask/face/face_list.h"

namespace lowlux::facemask {

// Draws face i from slot i into the plane, by maximum. The faces' points are used up.
FaceMaskStatus FaceMaskRunSlots(FaceMaskContext& context, const MaskImage& image,
                                std::span<const ListedFace> faces, MaskPlaneView plane);

// Updates the slot's last mask, or builds one afresh. A plausible result teaches the slot its
// colours; any other empties the slot, and is drawn all the same.
FaceMaskStatus FaceMaskBuildSlot(FaceMaskContext& context, const MaskImage& image,
                                 const ListedFace& face, Slot& slot, MaskPlaneView plane);

// Brings a rectangle from one working size to another.
Rect rescaled(const Rect& rect, Size from, Size to);

}  // namespace lowlux::facemask
