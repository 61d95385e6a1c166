/*
 * Turns motion models into Q8 grids by mapping each node of the reference through the model that
 * holds at its place. A face label goes before the mesh cell, and without a mesh the global model
 * serves throughout.
 */
#include "gloaming/control/motion/grid_synthesis.h"

#include "gloaming/align/types/scene_labels.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

u8 labelAt(ConstPlane<u8> labels, Size frame, int x, int y) {
  const float scale = static_cast<float>(labels.width) / static_cast<float>(frame.width);
  const auto scaled = [scale](int value, int count) {
    // Nodes can lie beyond the frame, so the index is held at the last label: with 480 labels for
    // 1920 pixels, x = 1936 gives 484 and then 479.
    return std::min(truncateTo<int>(scale * static_cast<float>(value)), count - 1);
  };
  return labels.at(scaled(x, labels.width), scaled(y, labels.height));
}

const Model& modelAt(const FrameModels& models, Size frame, int x, int y) {
  const int side = models.meshSize;
  if (side <= 1) return models.global;
  if (models.labelled && !models.labels.empty() &&
      labelAt(models.labels, frame, x, y) == align::kFaceValue) {
    return *models.labelled;
  }
  const int column = std::min(x / ceilDiv(frame.width, side), side - 1);
  const int row = std::min(y / ceilDiv(frame.height, side), side - 1);
  return models.cells[row * side + column];
}

}  // namespace

void SynthesizeMotionGrids(const FrameModels& models, Size frame, MotionGrid& grid, int step) {
  // Each band writes its own rows and just reads the models, so the order of the bands does not
  // matter.
  forBands({0, grid.x.height},
           [&](Range rows) { SynthesizeMotionGridRows(models, frame, grid, step, rows); });
}

void SynthesizeMotionGridRows(const FrameModels& models, Size frame, MotionGrid& grid, int step,
                              Range rows) {
  for (int row = rows.begin; row < std::min(rows.end, grid.x.height); ++row) {
    for (int column = 0; column < grid.x.width; ++column) {
      const Model& m = modelAt(models, frame, column * step, row * step);
      const float x = static_cast<float>(column * step), y = static_cast<float>(row * step);
      // A divisor of 0 makes the scale infinite; toQ8 bounds the infinity or NaN that follows.
      const float scale = 1 / (m[8] + (m[6] * x + m[7] * y));
      grid.x.at(column, row) = toQ8(scale * (m[2] + (m[0] * x + m[1] * y)));
      grid.y.at(column, row) = toQ8(scale * (m[5] + (m[3] * x + m[4] * y)));
    }
  }
}

}  // namespace lowlux::gloaming
