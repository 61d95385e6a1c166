// A face's first mask: a shape that is surely skin, less its unusual colours, plus the like colours
// of forehead and neck.
#pragma once

#include "facemask/colour/colour_bins.h"
#include "facemask/raster/raster.h"

namespace lowlux::facemask {

// Writes 0 or 255 to all of the mask, which has the image's size. On an image of several planes
// only the shape is drawn.
void FaceMaskSynthesize(const MaskImage& image, const FaceMaskFaceInfo& face, MaskPlaneView mask);

// The same into a new raster, with the colours inside and outside it counted.
FaceMaskStatus FaceMaskSynthesizeWithBins(MemoryManager* memory, const MaskImage& image,
                                          const FaceMaskFaceInfo& face, int binsPerChannel,
                                          MaskColourHistogramPairSet& bins, MaskRaster<>& mask);

}  // namespace lowlux::facemask
