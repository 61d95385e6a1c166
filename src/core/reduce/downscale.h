// Small copies of a frame, from a few samples of each block.
#pragma once

#include <optional>

#include "base/image.h"

namespace lowlux {

// Each sample of `small` is the rounded mean of rows and columns 0, 3 and 6 of its 8 x 8 block.
// `luma` must hold all those blocks. It is the first plane of downscaleFrame at factor 8.
void downscaleLumaBy8(ConstPlane<u8> luma, Plane<u8> small);

// Reduces a region of an NV12 or NV21 frame, by default all of it, into the I444 image `out`.
//
// Factors 1 to 7 truncate their means and cover the region with pairs of blocks; where those
// overhang, the frame's edge repeats. Factor 8 rounds, takes whole pairs of blocks only and writes
// max(R, G, B) to `brightness`; if rows are left over, the last row of `out` repeats the one above.
// The first chroma plane gets U, but V from NV12 at factors 7 and 8. What does not fit into `out`
// or `brightness` is dropped.
//
// Other frame formats and factors above 8 write nothing and succeed. kInvalidArgument for a factor
// below 1, another output format, a frame without a chroma pair or a region that leaves the frame.
[[nodiscard]] Result downscaleFrame(const ImageRecord& frame, ImageRecord out, Plane<u8> brightness,
                                    int factor, std::optional<Rect> region = std::nullopt);

}  // namespace lowlux
