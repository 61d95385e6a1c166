/*
 * Marks a band of undecided pixels around the edge of a mask's face pixels, by stamping crosses on
 * edges found in a copy of the mask or by sorting pixels on their signed distance, which is
 * positive outside the face.
 */
#include "facemask/cut/trimap.h"

#include "facemask/raster/measures.h"
#include "facemask/raster/morphology.h"

namespace lowlux::facemask {
namespace {

FaceMaskStatus markBand(MemoryManager* memory, MaskPlaneView mask, int arm, int borderColumns) {
  if (!mask.data) return FaceMaskErrNull;
  // An arm shorter than both sides keeps the strips marked at the border inside the mask: arm 4
  // with five columns needs a width of at least 5.
  if (arm < 0 || arm >= mask.width || arm >= mask.height) return FaceMaskErrBadValue;
  // Edges are sought in this copy, since marks in the mask itself would look like new edges to
  // later pixels.
  const OwnedPlane<u8> before = clonePlane(memory, mask);
  const auto mark = [=](const Rect& rect) { fillPlane(mask.crop(rect), kUndecided); };
  forEachPixel(mask.size(), [&](MaskPoint pixel) {
    if (at(before, pixel) != kFace) return;
    const auto [x, y] = pixel;
    if (y == 0) mark({x, 0, x + 1, arm + 1});
    if (y == mask.height - 1) mark({x, y - arm, x + 1, y + 1});
    if (x == 0) mark({0, y, borderColumns, y + 1});
    if (x == mask.width - 1) mark({x + 1 - borderColumns, y, x + 1, y + 1});
    if (contains(interiorOf(mask.size(), 1), pixel) &&
        differsFromAny(before, pixel, kFourNeighbours)) {
      drawCross(mask, pixel, arm, kUndecided);
    }
  });
  return FaceMaskOk;
}

}  // namespace

FaceMaskStatus MaskTrimapBand(MemoryManager* memory, MaskPlaneView mask, int arm) {
  return markBand(memory, mask, arm, std::max(arm, 1));
}

FaceMaskStatus MaskTrimapBand4(MemoryManager* memory, MaskPlaneView mask) {
  return markBand(memory, mask, 4, 5);
}

void MaskTrimapFromDistance(MemoryManager* memory, MaskPlaneView mask, int width) {
  OwnedPlane<i32> distances(memory, mask.size());
  MaskRasterSignedDistance(mask, distances, kFace);
  const auto classOf = [=](i32 d) { return d > width ? 0 : d > -width ? kUndecided : kFace; };
  mapSamples(mask, classOf, distances.view());
}

}  // namespace lowlux::facemask
