// Moves a reduced planar copy of a frame onto the reference, through the frame's motion grid with
// nodes `step` full-size pixels apart. `src` and `dst` are two images of one size.
#pragma once

#include "base/image.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// Half-size I420. Each pixel has its own position and takes the nearest sample inside the image.
void WarpHalfByGrid(const ImageRecord& src, const MotionGrid& grid, ImageRecord dst,
                    int step = kGridStep);

// Quarter-size I444. Each cell is shifted as a whole and sampled bilinearly. A pixel that would
// need a sample beyond the image gets a colour that matches nothing: (255, 10, 10).
void WarpQuarterByCells(const ImageRecord& src, const MotionGrid& grid, ImageRecord dst,
                        int step = kGridStep);

}  // namespace lowlux::gloaming
