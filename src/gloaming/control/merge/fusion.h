#pragma once

#include "gloaming/control/burst.h"
#include "gloaming/control/context.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// Makes the ghost maps of aligned frames, merges the frames by them into `output` and, if asked,
// refines what few frames covered. The higher `noiseLevel`, the more a frame may differ and still
// be merged. Reads the context's guide mask and leaves the combined map there.
[[nodiscard]] Result FuseAlignedFrames(GloamingContext& context, const Burst& burst,
                                       const MotionGridSet& grids, float noiseLevel,
                                       const GloamingParams& params, ImageRecord output);

}  // namespace lowlux::gloaming
