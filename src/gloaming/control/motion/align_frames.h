#pragma once

#include <vector>

#include "gloaming/align/align_job.h"
#include "gloaming/control/burst.h"
#include "gloaming/control/context.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// What is known of each frame's motion against the reference.
struct Alignment {
  std::vector<Model> models;  // of the frame as a whole
  std::vector<Result> status;
  MotionGridSet grids;

  bool isUsable(int frame) const {
    return status[frame] == kOk || status[frame] == kFaceModelReplaced;
  }
};

// Runs the aligner that `params` choose on the frames' luma, in 8 bits. With none, every model is
// the identity and the grids are left for SynthesizeMotionGrids. `sceneMask` is empty or of the
// frames' size. A frame that cannot be aligned is no failure of the call: its status tells.
[[nodiscard]] Result AlignFrames(const GloamingContext& context, const Burst& burst,
                                 ConstPlane<u8> sceneMask, const GloamingParams& params,
                                 Alignment& alignment, int gridStep = kGridStep);

}  // namespace lowlux::gloaming
