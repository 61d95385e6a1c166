// The merge: each pixel becomes a weighted mean of the reference and of the other frames at the
// positions that their grids give. The reference weighs 255; another frame weighs what its ghost
// map says for that block of 4 x 4 pixels, or nothing when that is below 63.
#pragma once

#include <span>

#include "gloaming/control/burst.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// One map for each frame; the reference's is not read. `output` may be the reference, and shares no
// plane with the other frames.
template <typename T>
void WarpMerge(const Burst& burst, std::span<const OwnedPlane<u8>> ghostMaps,
               const MotionGridSet& grids, ImageRecord output);
inline constexpr auto& WarpMerge8 = WarpMerge<u8>;
inline constexpr auto& WarpMerge16 = WarpMerge<u16>;

// Only the cells of some rows of the grid.
template <typename T>
void WarpMergeRows(const Burst& burst, std::span<const OwnedPlane<u8>> ghostMaps,
                   const MotionGridSet& grids, ImageRecord output, Range gridRows);
inline constexpr auto& WarpMergeRows8 = WarpMergeRows<u8>;
inline constexpr auto& WarpMergeRows16 = WarpMergeRows<u16>;

}  // namespace lowlux::gloaming
