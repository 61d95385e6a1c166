// Adds to the mask of an upright face from landmarks or from another mask. Colours are Y, U, V and
// of the mask's size; what is drawn is clipped to it.
#pragma once

#include "facemask/image/mask_image.h"
#include "facemask/raster/raster.h"
#include "facemask/shapes/landmarks.h"

namespace lowlux::facemask {

// These two end with MaskColourGaussianPrune at level 1, and write the box of what they added.
// A band from the eyes to the nose, and a parabola down to the chin. FaceMaskErrBadValue unless the
// face has pixels and ends before the last row and column.
FaceMaskStatus MaskAddLandmarkBandAndCap(ConstColourPlane colours, MaskPlaneView mask,
                                         const Rect& face, const Landmarks16& points, Rect& box);
// All above the jaw, whose points are first moved inward by a twentieth of its width.
inline constexpr std::size_t kContourPoints = 19;
void MaskAddContourRegion(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask,
                          std::span<MaskPoint, kContourPoints> contour, Rect& box);

// What the template, centred on the target, adds to it: its own values within the target's box and
// the rows of `limits`, and 128 wherever else its core reaches.
MaskRaster<> MaskTransferTemplate(MemoryManager* memory, const Rect& limits, ConstMask pattern,
                                  ConstMask target);

// Fills the small inner blobs that the reference has and the mask lacks, once their centroids meet.
void MaskFillFromReference(MemoryManager* memory, ConstMask reference, MaskPlaneView mask);

// The mask becomes the source, eroded and without its unusual colours. FaceMaskErrFormat unless the
// image is BGR, FaceMaskErrBadValue for different sizes.
FaceMaskStatus MaskPruneByColorStats(MemoryManager* memory, const MaskImage& image,
                                     ConstMask source, MaskPlaneView mask);

}  // namespace lowlux::facemask
