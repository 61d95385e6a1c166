// Pruning and growing a mask by how like its own 255 pixels a colour is. Colours and mask have one
// size. Those with a status report FaceMaskErrEmptyRegion when no such pixel lies off the border.
#pragma once

#include "facemask/colour/colour_bins.h"

namespace lowlux::facemask {

// Counts the pixels of a label; here the last channel is the slowest of the table's index.
MaskColourBins MaskColourHistogram3D(MemoryManager* memory, ConstColourPlane colours,
                                     ConstMask mask, u8 label, int binsPerChannel);

// Clears colours with a share below 0.4, 0.6 or 0.8 % for levels 0 to 2; other levels clear
// nothing.
void MaskColourHistogramPrune(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask,
                              int level);
// Sets the 0 pixels whose colour has a share above 1 %.
void MaskColourHistogramGrow(MemoryManager* memory, ConstColourPlane colours, MaskPlaneView mask);

// Clears colours of low likelihood, more for each level from 1 to 4; other levels clear nothing.
FaceMaskStatus MaskColourGaussianPrune(ConstColourPlane colours, MaskPlaneView mask, int level);
// Sets likely colours on the neck below the face; `spread` multiplies the variances.
FaceMaskStatus MaskColourGaussianGrow(ConstColourPlane colours, MaskPlaneView mask, int spread,
                                      const Rect& face);

// Clears colours some variances from the mean, more for each level from 0 to 3; other levels clear
// everything. The second form allows three variances in each channel.
FaceMaskStatus MaskColourBoxPrune(ConstColourPlane colours, MaskPlaneView mask, int level);
FaceMaskStatus MaskColourBoxPrune3(ConstColourPlane colours, MaskPlaneView mask);

}  // namespace lowlux::facemask
