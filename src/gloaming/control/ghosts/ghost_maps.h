// A ghost map says for each block of 4 x 4 pixels how far a frame, moved onto the reference, may be
// trusted: 255, 127, 63, or 0 where it shows something else. Reduced copies of the two are smoothed
// and subtracted; the differences are spread by a maximum, summed over windows and turned into
// levels.
#pragma once

#include <span>

#include "gloaming/control/burst.h"
#include "gloaming/control/ghosts/ghost_levels.h"
#include "gloaming/control/ghosts/ghost_prefilter.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// How many luma differences a window holds in the two ways of making the maps.
inline constexpr int kHalfSizeWindowArea = 36;
inline constexpr int kQuarterSizeWindowArea = 9;

struct GhostCriteria {
  LevelTables tables;
  GhostPrefilter prefilter;
};

// Both fill one map for each frame but the reference.

// At half size, frame after frame. kUnsupported for 10-bit frames.
[[nodiscard]] Result GhostMapsPyramid(MemoryManager* memory, const Burst& burst,
                                      const MotionGridSet& grids, const GhostCriteria& criteria,
                                      std::span<OwnedPlane<u8>> maps);

// At quarter size, the frames side by side. The last three rows and columns of a map count as
// outside the frame.
void GhostMapsPerFrame(MemoryManager* memory, const Burst& burst, const MotionGridSet& grids,
                       const GhostCriteria& criteria, std::span<OwnedPlane<u8>> maps);

// One map of those, against the reference's smoothed quarter-size I444 copy.
void GhostMapFrame(MemoryManager* memory, const ImageRecord& frame, const MotionGrid& grid,
                   int gridStep, const ImageRecord& reference, const GhostCriteria& criteria,
                   Plane<u8> map);

}  // namespace lowlux::gloaming
