// Measurements of masks and of colour rasters. The planes of one call have one size.
#pragma once

#include "facemask/raster/raster.h"
#include "kernels/histogram.h"

namespace lowlux::facemask {

// From BGR, truncating: white is 254. FaceMaskErrBadValue for different sizes.
FaceMaskStatus MaskRasterToGrey(ConstColourPlane bgr, MaskPlaneView grey);
u8 greyOf(Colour bgr);

// The masked forms count where the mask is 255.
using GreyHistogram = ByteHistogram;
GreyHistogram MaskRasterGreyHistogram(ConstMask grey);
GreyHistogram MaskRasterGreyHistogram(ConstColourPlane bgr);
GreyHistogram MaskRasterGreyHistogramMasked(ConstMask grey, ConstMask mask);
GreyHistogram MaskRasterGreyHistogramMasked(ConstColourPlane bgr, ConstMask mask);

// How many pixels of the rectangle, as far as it lies in the mask, are 255.
i64 facePixelsIn(ConstMask mask, const Rect& rect);

// The inclusive box of the pixels that are not 0; without any, (width - 1, height - 1, 0, 0).
Rect MaskRasterBoundingBox(ConstMask mask);

inline constexpr MaskPoint kNowhere{-1, -1};
// kNowhere when no pixel has the label.
MaskPoint MaskRasterCentroid(ConstMask mask, u8 label);

// Without a region the centre is kNowhere and the extent 0.
struct RegionExtent {
  MaskPoint centre;
  u64 extent = 0;
};
// The distances of the contour's pixels from the centre, summed, over the region's area.
RegionExtent MaskRegionContourSpread(ConstMask mask, u8 label);
RegionExtent MaskRegionRmsRadius(ConstMask mask, u8 label);

// The city-block distance to the region's outermost pixels, negative inside; kFar without any.
inline constexpr i32 kFar = 1 << 30;
enum class AtBorder { kRegionEnds, kRegionGoesOn };
void MaskRasterSignedDistance(ConstMask mask, Plane<i32> distances, u8 label,
                              AtBorder atBorder = AtBorder::kRegionEnds);

constexpr i32 squaredDistance(Colour a, Colour b) {
  return static_cast<i32>(square(a[0] - b[0]) + square(a[1] - b[1]) + square(a[2] - b[2]));
}

// 2040 / (squared colour distance + 1) to the upper left, upper, upper right and right neighbour,
// for the pixels that have all four. FaceMaskErrBadValue for different sizes.
FaceMaskStatus MaskRasterEdgeWeights(ConstColourPlane colours, Plane<std::array<i32, 4>> weights);

// Where the mask is 255 and the window fits: by channel, the sum of |a(window) - b(centre)|.
void MaskRasterWindowSad(ConstColourPlane a, ConstColourPlane b, ConstMask mask,
                         Plane<std::array<i32, 3>> sums, int radius);

}  // namespace lowlux::facemask
