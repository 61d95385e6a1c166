// Neighbourhood filters, in place. Unless said otherwise, pixels nearer to the border than the
// radius keep their values. Radii are not negative. A cross is the 2 * arm + 1 pixels of a row and
// of a column.
#pragma once

#include "facemask/raster/raster.h"

namespace lowlux::facemask {

// Closing with a square, of all pixels, as if the mask went on with zeros.
void MaskRasterClosePadded(MemoryManager* memory, MaskPlaneView mask, int radius);

// The mean of a square by a truncated Q16 reciprocal: a flat 200 becomes 199.
void MaskRasterBoxFilter(MemoryManager* memory, MaskPlaneView raster, int radius);
void MaskRasterBoxFilterRgb(MemoryManager* memory, ColourPlane raster, int radius);

// Where that mean (at the border: the pixel itself) is above `high` the mask becomes 255, where it
// is below `low` 0.
void MaskRasterSmoothThreshold(MemoryManager* memory, MaskPlaneView mask, int radius,
                               int iterations, int low, int high);

void MaskRasterErodeCross(MemoryManager* memory, MaskPlaneView mask, int arm);
void MaskRasterDilateCross(MemoryManager* memory, MaskPlaneView mask, int arm);
// Dilates with `arm`, then erodes the same pixels with half of it.
void MaskRasterCrossClose(MemoryManager* memory, MaskPlaneView mask, int arm);
// The same with an erosion of any arm up to `arm`.
void closeWithCrosses(MemoryManager* memory, MaskPlaneView mask, int arm, int erodingArm);

// Pixels with `value` in their disc of radius 3 take it; then those with 0 in theirs take that.
void MaskCloseDisc3(MemoryManager* memory, MaskPlaneView mask, u8 value);

// Pixels below `level` take the mean of those in their disc that are not; then the other way round.
void MaskRasterDiscFill(MemoryManager* memory, MaskPlaneView mask, int radius, int level);

// Pixels below `level` take four fifths of the maximum of their square, so many times.
void MaskRasterGrowDecay(MemoryManager* memory, MaskPlaneView mask, int radius, int iterations,
                         int level);

// Each of the steps 2 to `steps` dims the rim, `offset` wide, of the pixels above a level. Levels
// are 0.4, 0.6, 0.8 and then 0.9 of 255, and the rim keeps 0.6, 0.8 and then 0.9 of its value.
void MaskRasterEdgeFade(MemoryManager* memory, MaskPlaneView mask, int offset, int steps);

// Clears `out`, of the plane's size, and draws a cross of `mark` on each pixel of `value` that has
// another value beside it. FaceMaskErrBadValue unless radius >= 1 and the plane exceeds the cross.
FaceMaskStatus MaskMarkBoundary(ConstMask plane, MaskPlaneView out, int radius, u8 value, u8 mark);

// Sets the part of a cross that lies in the plane.
void drawCross(MaskPlaneView plane, MaskPoint centre, int arm, u8 value);

}  // namespace lowlux::facemask
