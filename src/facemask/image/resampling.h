// Crops and resizes of images. Source and destination have one format unless said otherwise; a
// format that an operation does not list is FaceMaskErrFormat.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// Packed formats; in 4:2:2 both edges are first taken down to even. FaceMaskErrBadValue for a
// rectangle that is empty or leaves the image.
FaceMaskStatus MaskImageCropRect(MemoryManager* memory, const MaskImage& src, Rect rect,
                                 OwnedMaskImage& dst);

// The region with one pixel for every `scale` of the source's: the nearest one, or for BGR a
// bilinear blend. Every format but 4:4:4. FaceMaskErrBadValue unless the scale is above 0, and for
// an empty result in a packed format.
FaceMaskStatus MaskImageCropScale(MemoryManager* memory, const MaskImage& src, const Rect& region,
                                  float scale, OwnedMaskImage& dst);

// The same, with the formats of several planes repacked as 4:2:2.
FaceMaskStatus FaceMaskCropFace(MemoryManager* memory, const MaskImage& image, const Rect& region,
                                float scale, OwnedMaskImage& crop);

// Shrinks BGR, truncating. FaceMaskErrBadValue for different formats or a larger destination.
FaceMaskStatus MaskImageResizeBilinear(const MaskImage& src, MaskImage dst);

// To the destination's size by the pixel at or before each position.
void MaskImageResizeBgr(const MaskImage& src, MaskImage dst);
void MaskImageResizeYuyv(const MaskImage& src, MaskImage dst);
// The same for two images of any one format.
void resizeNearest(const MaskImage& src, MaskImage dst);
// Every format but 4:4:4 and planar 4:2:0. FaceMaskErrBadValue for different formats.
FaceMaskStatus MaskImageResizeNearest(const MaskImage& src, MaskImage dst);

// Keeps every factor.x-th column and factor.y-th row; BGR and packed 4:2:2 are resized to the
// destination instead. FaceMaskErrBadValue for different formats or too small a source.
FaceMaskStatus MaskImageDecimateBy(const MaskImage& src, MaskImage dst, MaskPoint factor);
// BGR only. FaceMaskErrBadValue for a factor below 1.
FaceMaskStatus MaskImageDecimate(MemoryManager* memory, const MaskImage& src, int factor,
                                 OwnedMaskImage& dst);

}  // namespace lowlux::facemask
