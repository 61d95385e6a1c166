// Which of the aligned frames can be merged, and how much of the picture they share.
#pragma once

#include <vector>

#include "gloaming/control/motion/align_frames.h"

namespace lowlux::gloaming {

struct Coverage {
  std::vector<int> frames;  // those that can be merged, in their order, the reference among them
  Rect validRect;           // the part of the reference that they all show
};

// By the grids, when an aligner has filled them. Otherwise by the models, and then a frame that has
// moved by (side / 8 - 32) pixels or more is left out too.
Coverage coverageOf(const Alignment& alignment, int refIndex, Size size);

}  // namespace lowlux::gloaming
