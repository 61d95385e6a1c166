// From models and from flows to the grids that the aligners hand back.
#pragma once

#include "base/owned_plane.h"
#include "gloaming/align/align_job.h"
#include "gloaming/align/models/mesh_models.h"

namespace lowlux::gloaming::align {

// For each pixel of a working image, how far it has moved, in that image's pixels.
using FlowMap = Plane<Point<float>>;
using ConstFlowMap = Plane<const Point<float>>;

// Working pixels a side that one sample of the grid masks stands for.
inline constexpr int kGridMaskCell = 4;

// The scene mask, sampled down for the dense flow.
struct GridMasks {
  OwnedPlane<u8> near;
  OwnedPlane<u8> wide;  // widened by one cell
};

GridMasks BuildGridMasks(MemoryManager* memory, ConstPlane<u8> sceneMask, Size workSize);

// Maps each node through the model of its cell, or without a mesh the global one; where `faceMask`
// shows the face, through that one's. Nodes beyond the frame are mapped as its last pixel.
void ModelsToMotionGrid(const MeshModels& models, int meshSize, ConstPlane<u8> faceMask, Size frame,
                        int gridStep, const PositionGrid& grid);

// The flow of the frame's model, and of `maskModel` where the scene mask, if any, is not 0. The map
// is 1 / workScale of the frame's size. No pixel is moved out of it.
void ModelToFlowMaps(ConstPlane<u8> sceneMask, const Model& frameModel, const Model& maskModel,
                     int workScale, FlowMap flow);

// Both read the flow under each node, and extrapolate the last two rows and columns.
void FillGridsFromFlowMaps(ConstFlowMap flow, int workScale, int gridStep,
                           const PositionGrid& grid);
// The dense flow counts inside the near mask, and in the wide one where it is within a pixel of the
// model's.
void FillGridsFromDenseFlow(ConstFlowMap dense, ConstFlowMap model, const GridMasks& masks,
                            int workScale, int gridStep, const PositionGrid& grid);

// Nodes on the edge of the face, or of the masked region, take the mean of their four neighbours
// plus half a pixel, which the pictures' bytes depend on. Grids below 5 x 5 nodes stay.
void SmoothGridAtFaceBoundary(MemoryManager* memory, ConstPlane<u8> sceneMask, int gridStep,
                              const PositionGrid& grid);
void SmoothGridAtMaskBoundary(MemoryManager* memory, ConstPlane<u8> sceneMask, int gridStep,
                              const PositionGrid& grid);

}  // namespace lowlux::gloaming::align
