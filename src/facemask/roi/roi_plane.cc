/*
 * Copies, merges, shifts and filters byte planes whose region says which pixels count. The merges
 * first bring one input into the output and then fold the other in over the regions, so the output
 * may be either input. The square filters and the cross erosion compute on a plane of their own
 * and write back only the interior, which is how source and destination can be the same. Empty
 * regions are dealt with ahead of the rectangle arithmetic.
 */
#include "facemask/roi/roi_plane.h"

#include "facemask/raster/geometry.h"
#include "facemask/raster/morphology.h"
#include "kernels/mask_ops.h"
#include "kernels/min_max_filter.h"

namespace lowlux::facemask {
namespace {

// Puts one input into `out`, and returns the other.
MaskRoiPlane startMerge(const MaskRoiPlane& a, const MaskRoiPlane& b, MaskRoiPlane& out) {
  if (out.data == a.data) return b;
  MaskRoiPlaneCopy(b, out);
  return a;
}

template <typename Filter>
FaceMaskStatus filterSquares(MemoryManager* memory, const MaskRoiPlane& src, MaskRoiPlane& dst,
                             int radius, Filter filter) {
  if (src.size() != dst.size()) return FaceMaskErrPlaneSize;
  const Rect interior = interiorOf(src.size(), radius);
  if (radius < 1 || interior.empty()) return MaskRoiPlaneCopy(src, dst);
  OwnedPlane<u8> filtered(memory, src.size());
  filter(memory, src, filtered, radius);
  // Brings the region and the border, and has to come before the interior, which it would
  // otherwise overwrite.
  MaskRoiPlaneCopy(src, dst);
  copyPlane(filtered.crop(interior), dst.crop(interior));
  return FaceMaskOk;
}

}  // namespace

OwnedRoiPlane MaskRoiPlaneCreate(MemoryManager* memory, Size size) {
  MaskRaster<> storage = MaskRasterCreate(memory, size);
  return {{storage.view()}, std::move(storage)};
}

FaceMaskStatus MaskRoiPlaneCopy(const MaskRoiPlane& src, MaskRoiPlane& dst) {
  if (src.size() != dst.size()) return FaceMaskErrPlaneSize;
  if (src.data == dst.data) return FaceMaskOk;
  MaskRoiPlaneCopyRows(src, dst);
  dst.roi = src.roi;
  return FaceMaskOk;
}

void MaskRoiPlaneSubtract(const MaskRoiPlane& a, ConstMask mask, MaskRoiPlane& out) {
  MaskRoiPlaneCopy(a, out);
  // The copy leaves the region alone when both planes share their pixels, so it is set here for
  // that case.
  out.roi = a.roi;
  if (!a.roi.empty()) subtractMask(out.crop(a.roi), mask.crop(a.roi));
}

void MaskRoiPlaneMaxMerge(const MaskRoiPlane& a, const MaskRoiPlane& b, MaskRoiPlane& out) {
  const MaskRoiPlane other = startMerge(a, b, out);
  if (other.roi.empty()) return;
  // An empty region counts as all 0, so the maximum is simply the other input. A union would
  // stretch to the empty rectangle's corner: {0,0,0,0} with {10,10,20,20} gives {0,0,20,20}.
  if (out.roi.empty()) {
    MaskRoiPlaneCopy(other, out);
    return;
  }
  out.roi = MaskRoiUnion(out.roi, other.roi);
  uniteMask(out.crop(other.roi), other.crop(other.roi));
}

void MaskRoiPlaneMinMerge(const MaskRoiPlane& a, const MaskRoiPlane& b, MaskRoiPlane& out) {
  const MaskRoiPlane other = startMerge(a, b, out);
  if (out.roi.empty()) return;
  if (other.roi.empty()) return MaskRoiPlaneFill(out, 0);
  // Pixels outside the intersection keep their old values; only the narrower region rules them
  // out.
  out.roi = MaskRoiIntersect(out.roi, other.roi);
  forEachPixel(out.roi, [&](MaskPoint p) { at(out, p) = std::min(at(out, p), at(other, p)); });
}

i64 MaskRoiPlaneReplace(const MaskRoiPlane& plane, PixelMatch match, PixelMap map) {
  i64 count = 0;
  forEachPixel(plane.roi, [&](MaskPoint pixel) {
    if (!match(at(plane, pixel))) return;
    at(plane, pixel) = map(at(plane, pixel));
    ++count;
  });
  return count;
}

FaceMaskStatus MaskRoiPlaneShift(MemoryManager* memory, MaskRoiPlane& plane, MaskPoint shift) {
  if (!plane.data) return FaceMaskErrNoPixels;
  MaskRasterShift(memory, plane, shift);
  // The old region no longer frames the moved content. The merges take the plane as all 0 until a
  // caller sets a new one.
  plane.roi = {};
  return FaceMaskOk;
}

FaceMaskStatus MaskRoiPlaneMaxFilter(MemoryManager* memory, const MaskRoiPlane& src,
                                     MaskRoiPlane& dst, int size) {
  return filterSquares(memory, src, dst, size / 2, maxFilterU8);
}

FaceMaskStatus MaskRoiPlaneMinFilter(MemoryManager* memory, const MaskRoiPlane& src,
                                     MaskRoiPlane& dst, int size) {
  return filterSquares(memory, src, dst, size / 2, minFilterU8);
}

FaceMaskStatus MaskRoiPlaneErodeCross(MemoryManager* memory, ConstMask src, MaskPlaneView dst,
                                      int arm) {
  if (!src.data || !dst.data) return FaceMaskErrNoPixels;
  if (src.size() != dst.size()) return FaceMaskErrPlaneSize;
  const Rect interior = interiorOf(src.size(), arm);
  if (interior.empty()) return FaceMaskOk;
  OwnedPlane<u8> eroded = clonePlane(memory, src);
  MaskRasterErodeCross(memory, eroded, arm);
  // The eroded copy was made above, so clearing the destination loses nothing even when it is also
  // the source.
  fillPlane(dst, 0);
  copyPlane(eroded.crop(interior), dst.crop(interior));
  return FaceMaskOk;
}

FaceMaskStatus MaskRoiPlaneCloseCross(MemoryManager* memory, MaskPlaneView plane, int arm) {
  if (!plane.data) return FaceMaskErrBadValue;
  closeWithCrosses(memory, plane, arm, arm);
  return FaceMaskOk;
}

}  // namespace lowlux::facemask
