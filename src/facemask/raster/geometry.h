// Resizes, shifts and rotations of rasters. Pixel is u8 or Colour.
#pragma once

#include "facemask/raster/raster.h"

namespace lowlux::facemask {

// The extent of a box's outermost pixel centres after a rotation: 100 x 50 by 0 gives 99 x 49.
Size MaskRotatedBoxSize(Size size, int degrees);

// Bilinear, truncating, with positions in Q7 or Q8. The first pixels of both planes coincide.
void MaskRasterResizeQ7(ConstMask src, MaskPlaneView dst);
void MaskRasterResizeRgbQ7(ConstColourPlane src, ColourPlane dst);
void MaskRasterResizeRgbQ8(ConstColourPlane src, ColourPlane dst);

// Copies the top left part that both planes have; the rest of the destination becomes `fill`.
void MaskRasterCopyPadded(ConstMask src, MaskPlaneView dst, u8 fill);
void MaskRasterCopyPadded(ConstColourPlane src, ColourPlane dst, u8 fill);

// Move the content right and down; the second first enlarges it about `centre` by the nearest
// pixel. What comes in from outside is 0.
void MaskRasterShift(MemoryManager* memory, MaskPlaneView mask, MaskPoint shift);
void MaskRasterScaleAbout(MemoryManager* memory, MaskPlaneView mask, MaskPoint centre,
                          MaskPoint shift, float scale);

// Clockwise. In all rotations the source may be the target.
template <typename Pixel>
void MaskRasterRotate90(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target);
template <typename Pixel>
void MaskRasterRotate180(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target);
template <typename Pixel>
void MaskRasterRotate270(MemoryManager* memory, ConstPlane<Pixel> src, MaskRaster<Pixel>& target);

// By the nearest pixel into a raster of MaskRotatedBoxSize, 255 where the source does not reach.
// The map tells where each source pixel went last, (0, 0) if nowhere.
template <typename Pixel>
void MaskRasterRotate(MemoryManager* memory, ConstPlane<Pixel> src, int degrees,
                      MaskRaster<Pixel>& target, MaskRaster<MaskPoint>& map);
// Back along the map. A pixel with three neighbours of 255 then becomes 255, which closes the gaps.
template <typename Pixel>
void MaskRasterUnrotate(MemoryManager* memory, ConstPlane<MaskPoint> map, ConstPlane<Pixel> rotated,
                        MaskRaster<Pixel>& target);

}  // namespace lowlux::facemask
