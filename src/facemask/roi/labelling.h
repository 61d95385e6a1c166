// Connected components of a region of interest, and of a plane with 16-bit labels.
#pragma once

#include "facemask/roi/roi_plane.h"

namespace lowlux::facemask {

// Joins two sets under the smaller root, and returns that. A root's entry is not below its index.
u64 MaskUnionFindJoin(std::span<u64> parents, u64 a, u64 b);

struct MaskLabelBox {
  Rect box;  // inclusive, in the plane's coordinates
  u64 count;
};

// Numbers the 8-connected components from 1 in `labels`, of the region's size; its first row and
// column count as background. FaceMaskErrExhausted for too many specks (999, or one for 32 pixels),
// FaceMaskErrNoPixels without data.
FaceMaskStatus MaskRoiPlaneLabel(MemoryManager* memory, const MaskRoiPlane& plane, u8 background,
                                 Plane<i32> labels, Buffer<MaskLabelBox>& boxes);

struct MaskLabelEntry {
  static constexpr i16 kTouchesBorder = 0x4000;

  u16 count;  // wraps
  i16 code;   // the index of the component's first entry, with the flag above
};

// 4-connected. A matching pixel gets the label n + 1, and entry n tells its component. Where the
// table, of which 16,384 entries count, is full, pixels stay 0.
void MaskPlaneLabel16(ConstMask plane, PixelMatch match, Plane<i16> labels,
                      std::span<MaskLabelEntry> table);

}  // namespace lowlux::facemask
