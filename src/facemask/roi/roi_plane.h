// A byte plane with a region of interest, and what works inside that. The planes of one call have
// one size, and regions lie in their planes.
#pragma once

#include "facemask/raster/raster.h"

namespace lowlux::facemask {

using MaskRoiRect = Rect;

struct MaskRoiPlane : MaskPlaneView {
  MaskRoiRect roi{};
};

struct OwnedRoiPlane : MaskRoiPlane {
  MaskRaster<> storage{};
};

using MaskPixelMatchFn = bool (*)(u8 pixel, int value);
using MaskPixelMapFn = int (*)(u8 pixel, int value);

// Without a function, the pixels that equal the value.
struct PixelMatch {
  int value;
  MaskPixelMatchFn function = nullptr;

  bool operator()(u8 pixel) const { return function ? function(pixel, value) : pixel == value; }
};

// What a pixel becomes; without a function, the value.
struct PixelMap {
  int value;
  MaskPixelMapFn function = nullptr;

  u8 operator()(u8 pixel) const {
    return static_cast<u8>(function ? function(pixel, value) : value);
  }
};

// All 0, with an empty region.
OwnedRoiPlane MaskRoiPlaneCreate(MemoryManager* memory, Size size);
inline void MaskRoiPlaneFree(OwnedRoiPlane& plane) { plane = {}; }

inline void MaskRoiPlaneCopyRows(ConstMask src, MaskPlaneView dst) { copyPlane(src, dst); }
// Pixels and region, unless the two share their pixels. FaceMaskErrPlaneSize for different sizes.
FaceMaskStatus MaskRoiPlaneCopy(const MaskRoiPlane& src, MaskRoiPlane& dst);
// The whole plane.
inline void MaskRoiPlaneFill(MaskPlaneView plane, u8 value) { fillPlane(plane, value); }

constexpr MaskRoiRect MaskRoiUnion(const MaskRoiRect& a, const MaskRoiRect& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom)};
}
// Inverted when they do not overlap.
constexpr MaskRoiRect MaskRoiIntersect(const MaskRoiRect& a, const MaskRoiRect& b) {
  return a.intersected(b);
}

// `out` becomes `a`, less `mask` inside a's region, but not below 0.
void MaskRoiPlaneSubtract(const MaskRoiPlane& a, ConstMask mask, MaskRoiPlane& out);

// `out` starts as whichever input it already is, else as `b`. MaxMerge gives it the maximum inside
// the other input's region, and the union of the regions as its own; MinMerge the minimum inside
// their intersection, and that as its region. A plane with an empty region counts as all 0.
void MaskRoiPlaneMaxMerge(const MaskRoiPlane& a, const MaskRoiPlane& b, MaskRoiPlane& out);
void MaskRoiPlaneMinMerge(const MaskRoiPlane& a, const MaskRoiPlane& b, MaskRoiPlane& out);

// Returns how many pixels of the region matched.
i64 MaskRoiPlaneReplace(const MaskRoiPlane& plane, PixelMatch match, PixelMap map);

// Moves the whole content right and down, and empties the region. FaceMaskErrNoPixels without data.
FaceMaskStatus MaskRoiPlaneShift(MemoryManager* memory, MaskRoiPlane& plane, MaskPoint shift);

// The filters work on the whole plane, and `dst` may be `src`; FaceMaskErrPlaneSize for different
// sizes. The squares have a radius of size / 2; nearer to the border the source is copied, and so
// is its region.
FaceMaskStatus MaskRoiPlaneMaxFilter(MemoryManager* memory, const MaskRoiPlane& src,
                                     MaskRoiPlane& dst, int size);
FaceMaskStatus MaskRoiPlaneMinFilter(MemoryManager* memory, const MaskRoiPlane& src,
                                     MaskRoiPlane& dst, int size);
// The border, `arm` wide, becomes 0; a plane that is all border is not written.
// FaceMaskErrNoPixels without data.
FaceMaskStatus MaskRoiPlaneErodeCross(MemoryManager* memory, ConstMask src, MaskPlaneView dst,
                                      int arm);
// The border keeps its values. FaceMaskErrBadValue without data.
FaceMaskStatus MaskRoiPlaneCloseCross(MemoryManager* memory, MaskPlaneView plane, int arm);

}  // namespace lowlux::facemask
