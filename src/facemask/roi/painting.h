// Lines, outlines and seed fills. Points are in the plane's coordinates.
#pragma once

#include "facemask/roi/roi_plane.h"

namespace lowlux::facemask {

// Both ends included, and in the plane. A line of one point is not drawn.
void MaskRoiDrawLine(MaskPlaneView plane, MaskPoint from, MaskPoint to, PixelMap map);

// Joins the outermost matching pixels of the region.
void MaskRoiPlaneHullOutline(const MaskRoiPlane& plane, PixelMatch match, PixelMap map);

// The fills stay inside the region, shrink it to what they filled, and return the number of pixels.
// This one spreads over edges, through pixels that match and that the map changes. Without memory
// it changes nothing and returns 0.
i64 MaskRoiPlaneFloodFill(MemoryManager* memory, MaskRoiPlane& plane, MaskPoint seed,
                          PixelMatch match, PixelMap map);

// Run by run, also over the corners at a run's ends. Each waiting run takes three words of `stack`,
// and the fill stops short where they run out. Does nothing unless the seed is `target`.
i64 MaskRoiPlaneSpanFill(MaskRoiPlane& plane, MaskPoint seed, u8 target, u8 value,
                         std::span<i64> stack);

}  // namespace lowlux::facemask
