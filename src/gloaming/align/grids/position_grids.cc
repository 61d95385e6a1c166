/*
 * Turns motion models and per-pixel flows into grids that hold, for a node every gridStep frame
 * pixels, the absolute position it maps to. There are two ways there: ModelsToMotionGrid maps the
 * nodes directly through their models, while ModelToFlowMaps first writes displacements at the
 * working scale, which fillGrid then scales up and adds to the node positions. BuildGridMasks
 * prepares the choice between a measured flow and the model's. The smoothing functions work in
 * place on a finished grid, so they have to come after the filling.
 */
#include "gloaming/align/grids/position_grids.h"

#include <cmath>

namespace lowlux::gloaming::align {
namespace {

// The 1e-5 keeps the division finite where the denominator is exactly 0. It also shrinks results
// slightly: the identity maps x = 4000 to about 3999.96. mapRun has no such term, so the two paths
// differ by that much.
Point<float> positionOf(const Model& m, float x, float y) {
  const float w = static_cast<float>(1 / (m[6] * x + m[7] * y + m[8] + 1e-5));
  return {(m[0] * x + m[1] * y + m[2]) * w, (m[3] * x + m[4] * y + m[5]) * w};
}

// Working coordinates are workScale times smaller on both sides of the map, so shifts are divided
// and perspective terms multiplied, while the other terms stay. At a scale of 4, a shift of 8
// becomes 2, and an m6 of 0.0001 becomes 0.0004.
Model atWorkScale(Model model, int workScale) {
  for (const int shift : {2, 5}) model[shift] *= static_cast<float>(1.0 / workScale);
  for (const int perspective : {6, 7}) model[perspective] *= workScale;
  return model;
}

void mapRun(const Model m, int row, Range columns, FlowMap flow) {
  // NaN goes to the far edge.
  const auto inside = [](float at, float length) {
    // The order of the two tests matters: NaN passes the first unchanged and fails the second.
    // Values between length - 1 and length stay, so with a width of 100, 99.5 is kept and 100
    // becomes 99.
    at = at < 0 ? 0 : at;
    return at < length ? at : length - 1;
  };
  const float y = row, width = flow.width, height = flow.height;
  Point<float>* const out = flow.row(row);
  for (int column = columns.begin; column < columns.end; ++column) {
    const float x = column;
    // A w of 0 is not tested for: the infinity or NaN that the division then gives is caught by
    // `inside`.
    const float w = m[6] * x + m[7] * y + m[8];
    out[column].x = inside((m[0] * x + m[1] * y + m[2]) / w, width) - x;
    out[column].y = inside((m[3] * x + m[4] * y + m[5]) / w, height) - y;
  }
}

// Continues the line through the two nodes before: 10 and 14 give 18, then 22. The scan has to run
// forwards, as the last node reads the one just extrapolated. In the last two rows the row rule
// wins, so their corner nodes build on columns already extrapolated above. Sides of 3 nodes get
// one new node, shorter ones none.
void extrapolateLastNodes(Plane<float> nodes) {
  for (int r = 0; r < nodes.height; ++r) {
    for (int c = 0; c < nodes.width; ++c) {
      if (r >= std::max(nodes.height - 2, 2)) {
        nodes.at(c, r) = 2 * nodes.at(c, r - 1) - nodes.at(c, r - 2);
      } else if (c >= std::max(nodes.width - 2, 2)) {
        nodes.at(c, r) = 2 * nodes.at(c - 1, r) - nodes.at(c - 2, r);
      }
    }
  }
}

// flowUnder(x, y) gives the displacement at a working pixel, which may lie beyond the image.
template <typename FlowUnder>
void fillGrid(int workScale, int gridStep, const PositionGrid& grid, FlowUnder flowUnder) {
  // gridStep should be a multiple of workScale, or the pixel read drifts away from the node. With
  // 64 and 4 the step is 16: node 3 reads working pixel 48 and stands at frame pixel 192.
  const int step = gridStep / workScale;
  for (int r = 0; r < grid.x.height; ++r) {
    for (int c = 0; c < grid.x.width; ++c) {
      const Point<float> flow = flowUnder(c * step, r * step);
      // From a displacement in working pixels to a position in the frame: at a scale of 4, a flow
      // of 1.5 under the node at 192 gives 6 + 192 = 198.
      grid.x.at(c, r) = flow.x * workScale + c * gridStep;
      grid.y.at(c, r) = flow.y * workScale + r * gridStep;
    }
  }
  extrapolateLastNodes(grid.x);
  extrapolateLastNodes(grid.y);
}

void smoothAtBoundary(MemoryManager* memory, ConstPlane<u8> mask, int insideValue, int step,
                      Plane<float> nodes) {
  // Below 5 nodes the upper bound of the clamps, such as 4 - 4 = 0, would fall under the lower
  // bound of 1, which std::clamp does not allow.
  if (nodes.width < 5 || nodes.height < 5) return;
  // For a node whose neighbours may lie beyond the mask, the nearest node further in decides.
  const auto isOnBoundary = [&](int c, int r) {
    const int x = std::clamp(c, 1, nodes.width - 4) * step;
    const int y = std::clamp(r, 1, nodes.height - 4) * step;
    const int sum = mask.clampedAt(x - step, y) + mask.clampedAt(x + step, y) +
                    mask.clampedAt(x, y - step) + mask.clampedAt(x, y + step);
    // The four neighbours decide, not the node's own pixel. Four zeros or four inside values mean
    // that no edge runs here; three inside and one 0 give 3 * insideValue, which is an edge.
    return sum != 0 && sum != 4 * insideValue;
  };
  // The means are taken from a copy. Read from `nodes` itself, the left and upper neighbours would
  // already be smoothed and the result would depend on the scan order.
  const OwnedPlane<float> before = clonePlane(memory, nodes);
  const auto old = [&](int c, int r) { return before.clampedAt(c, r); };
  for (int r = 0; r < nodes.height; ++r) {
    for (int c = 0; c < nodes.width; ++c) {
      if (!isOnBoundary(c, r)) continue;
      nodes.at(c, r) = (old(c - 1, r) + old(c + 1, r) + old(c, r - 1) + old(c, r + 1) + 2) * 0.25f;
    }
  }
}

}  // namespace

GridMasks BuildGridMasks(MemoryManager* memory, ConstPlane<u8> sceneMask, Size workSize) {
  const Size size{workSize.width / kGridMaskCell, workSize.height / kGridMaskCell};
  GridMasks masks{{memory, size}, {memory, size}};
  // The ratio comes from the rounded-down size, so the cells stretch over the whole scene mask. A
  // working width of 642 gives 160 cells; with a mask 2568 wide the ratio is 16.05, and cell 159
  // reads column 2551.
  const float columnRatio = static_cast<float>(sceneMask.width) / size.width;
  const float rowRatio = static_cast<float>(sceneMask.height) / size.height;
  for (int y = 0; y < size.height; ++y) {
    const u8* const row = sceneMask.row(truncateTo<int>(rowRatio * y));
    for (int x = 0; x < size.width; ++x)
      masks.near.at(x, y) = row[truncateTo<int>(columnRatio * x)];
  }
  Max3x3Padded(memory, masks.near, masks.wide);
  return masks;
}

void ModelsToMotionGrid(const MeshModels& models, int meshSize, ConstPlane<u8> faceMask, Size frame,
                        int gridStep, const PositionGrid& grid) {
  const auto cellOf = [&](int at, int length) {
    // The last cell takes the remainder: 1000 pixels in 3 cells are 333 each, and pixel 999 comes
    // out as 3, which is cut to 2. The inner 1 avoids a division by 0 when the frame has fewer
    // pixels than the mesh has cells.
    return std::min(at / std::max(length / meshSize, 1), meshSize - 1);
  };
  const auto modelAt = [&](int x, int y) -> const Model& {
    // The face goes before the mesh. The mask is read at frame coordinates, so unless empty it has
    // to cover the frame.
    if (!faceMask.empty() && faceMask.at(x, y) == kFaceValue) return models.face;
    if (models.cells.empty()) return models.global;
    return models.cells[cellOf(y, frame.height) * meshSize + cellOf(x, frame.width)];
  };
  for (int r = 0; r < grid.x.height; ++r) {
    const int y = std::min(r * gridStep, frame.height - 1);
    for (int c = 0; c < grid.x.width; ++c) {
      const int x = std::min(c * gridStep, frame.width - 1);
      const Point<float> position = positionOf(modelAt(x, y), x, y);
      grid.x.at(c, r) = position.x;
      grid.y.at(c, r) = position.y;
    }
  }
}

void ModelToFlowMaps(ConstPlane<u8> sceneMask, const Model& frameModel, const Model& maskModel,
                     int workScale, FlowMap flow) {
  const Model outside = atWorkScale(frameModel, workScale);
  const Model inside = atWorkScale(maskModel, workScale);
  for (int y = 0; y < flow.height; ++y) {
    const u8* const maskRow = sceneMask.empty() ? nullptr : sceneMask.row(y * workScale);
    const auto isMasked = [&](int x) { return maskRow && maskRow[x * workScale] != 0; };
    // Splits the row into runs that share one model. Masked columns 2 and 3 in a row of 5 give the
    // runs 0 to 2, 2 to 4 and 4 to 5, ends excluded. The column at run.begin always matches
    // itself, so a run is never empty and the loop ends.
    for (Range run; run.begin < flow.width; run.begin = run.end) {
      const bool masked = isMasked(run.begin);
      while (run.end < flow.width && isMasked(run.end) == masked) ++run.end;
      mapRun(masked ? inside : outside, y, run, flow);
    }
  }
}

void FillGridsFromFlowMaps(ConstFlowMap flow, int workScale, int gridStep,
                           const PositionGrid& grid) {
  fillGrid(workScale, gridStep, grid, [&](int x, int y) { return flow.clampedAt(x, y); });
}

void FillGridsFromDenseFlow(ConstFlowMap dense, ConstFlowMap model, const GridMasks& masks,
                            int workScale, int gridStep, const PositionGrid& grid) {
  fillGrid(workScale, gridStep, grid, [&](int x, int y) {
    const Point<float> measured = dense.clampedAt(x, y), modelled = model.clampedAt(x, y);
    const int column = x / kGridMaskCell, row = y / kGridMaskCell;
    // Past the last whole mask cell, at leftover pixels or for nodes beyond the image, there is no
    // sample to go by, and the model's flow is taken.
    if (column >= masks.near.width || row >= masks.near.height) return modelled;
    // Tested per axis, so differences of 0.9 in both x and y still agree. A NaN in either flow
    // counts as disagreement.
    const bool agree =
        std::abs(measured.x - modelled.x) < 1 && std::abs(measured.y - modelled.y) < 1;
    const bool counts = masks.near.at(column, row) || (agree && masks.wide.at(column, row));
    return counts ? measured : modelled;
  });
}

void SmoothGridAtFaceBoundary(MemoryManager* memory, ConstPlane<u8> sceneMask, int gridStep,
                              const PositionGrid& grid) {
  for (const Plane<float> nodes : {grid.x, grid.y}) {
    // The scene mask is at frame scale, so neighbouring nodes are gridStep mask pixels apart, with
    // no working scale involved.
    smoothAtBoundary(memory, sceneMask, kFaceValue, gridStep, nodes);
  }
}

void SmoothGridAtMaskBoundary(MemoryManager* memory, ConstPlane<u8> sceneMask, int gridStep,
                              const PositionGrid& grid) {
  for (const Plane<float> nodes : {grid.x, grid.y}) {
    smoothAtBoundary(memory, sceneMask, kMaskedValue, gridStep, nodes);
  }
}

}  // namespace lowlux::gloaming::align
