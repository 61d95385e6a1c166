// Sorting pixels into classes of like colour. All planes of a call have one size; a mask selects
// its 255 pixels. Every iteration ends after 100 sweeps at the latest.
#pragma once

#include "facemask/records.h"

namespace lowlux::facemask {

// `out` becomes 255 on the class that starts as the mask's part in the middle ninth.
// FaceMaskErrNoPixels when that is all of the mask or none.
FaceMaskStatus MaskColourSplitCentre(ConstColourPlane colours, ConstMask mask, MaskPlaneView out);

// The classes start as the middle ninth (255), the top third (128) and the rest (0).
void MaskColourThreeClass(ConstColourPlane colours, MaskPlaneView labels);

// The mean colours of as many ranges of grey, of equal population, as `means` has room for; black
// for an empty one. FaceMaskErrBadValue unless that is 1 to 256.
FaceMaskStatus MaskGreyLevelColours(ConstColourPlane bgr, std::span<Colour> means);
FaceMaskStatus MaskGreyLevelColoursMasked(ConstColourPlane bgr, ConstMask mask,
                                          std::span<Colour> means);

// k-means from those colours; labels outside the mask stay. FaceMaskErrBadValue unless k is 2 to
// 256.
FaceMaskStatus MaskColourKMeans(ConstColourPlane bgr, int k, MaskPlaneView labels);
FaceMaskStatus MaskColourKMeansMasked(ConstColourPlane bgr, ConstMask mask, int k,
                                      MaskPlaneView labels);

}  // namespace lowlux::facemask
