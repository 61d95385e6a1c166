// Motion grids for frames whose motion is known only as models.
#pragma once

#include <span>

#include "gloaming/align/model.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

struct FrameModels {
  Model global;
  // With a mesh size above 1, its cells, row by row, take the global model's place ...
  int meshSize = 1;
  std::span<const Model> cells = {};
  // ... except where a label image, of any size, shows the face and there is a model for that.
  Plane<const u8> labels = {};
  const Model* labelled = nullptr;
};

// `grid` has gridSizeFor(frame, step) nodes. Those beyond the frame are mapped like the others.
void SynthesizeMotionGrids(const FrameModels& models, Size frame, MotionGrid& grid,
                           int step = kGridStep);
void SynthesizeMotionGridRows(const FrameModels& models, Size frame, MotionGrid& grid, int step,
                              Range rows);

}  // namespace lowlux::gloaming
