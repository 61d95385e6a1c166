// Face or not, by the cheapest cut: a pixel's colour ties it to the face or to the background, and
// the less two neighbours differ, the more it costs to part them. All planes have the crop's size;
// one without data is FaceMaskErrNull. The result is 0 or 255, and is only written on success.
// FaceMaskErrFormat unless the crop is packed; FaceMaskErrGraphTooLarge from about 81,900 pixels to
// decide.
#pragma once

#include "facemask/colour/colour_bins.h"

namespace lowlux::facemask {

// Decides every pixel. On entry the mask is each pixel's weight as a sample of the face's colours,
// with 255 for certain skin; positive `distances` count against a pixel of a 4:2:2 crop.
// FaceMaskErrZeroScale for such a crop without any weight, FaceMaskErrBadValue for 4:4:4.
FaceMaskStatus MaskGraphCutRefine(MemoryManager* memory, const MaskImage& crop,
                                  ConstPlane<i32> distances, MaskPlaneView mask);

// Decides the trimap's undecided pixels; the others keep their side. `mask` may be the trimap.
// FaceMaskErrNull for a model without tables.
FaceMaskStatus MaskGraphCutBand(MemoryManager* memory, const MaskImage& crop, ConstMask trimap,
                                const MaskColourHistogramPairSet& model, MaskPlaneView mask);

}  // namespace lowlux::facemask
