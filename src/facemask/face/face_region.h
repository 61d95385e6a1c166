// Which part of the picture is cut out for a face, and at what scale.
#pragma once

#include "facemask/image/mask_image.h"

namespace lowlux::facemask {

// The face with room for hair and neck, short of the picture's last row and column. Within
// `tolerance` degrees of an axis the face counts as lying on it.
Rect FaceMaskRegionFromRect(const Rect& face, int angle, Size picture, int tolerance);

// Picture pixels per crop pixel, at least 1: a face `size` wide becomes 45 to 65 pixels, its region
// about 20,000. `weight` is the percentage given to a rule that aims at 300 pixels instead.
float FaceMaskScaleForFace(const Rect& region, int size, int angle, int weight, float minimum);

// Maps a rectangle of the picture into the crop that begins at `origin`, and clamps it there.
// FaceMaskErrNull unless the scale is above 0.
FaceMaskStatus FaceMaskRectToCrop(const Rect& rect, Size crop, MaskPoint origin, float scale,
                                  Rect& out);

// Where a crop lies in its picture.
struct CropPlacement {
  Rect region;
  float scale = 1;

  // Truncated, and not clamped.
  Rect toCrop(const Rect& rect) const;
  // To the nearest pixel of a crop of that size.
  MaskPoint toCrop(MaskPoint point, Size crop) const;
  // The region, to the nearest, in a plane that is `ratio` times smaller than the picture.
  Rect regionIn(float ratio) const;
};

struct CropRules {
  int tolerance;
  int scaleWeight;
  float minimumScale;
};

// Region and scale together. FaceMaskErrEmptyRegion when the face or its crop has no pixel.
FaceMaskStatus placeCrop(const Rect& face, int angle, Size picture, const CropRules& rules,
                         CropPlacement& placement);

}  // namespace lowlux::facemask
