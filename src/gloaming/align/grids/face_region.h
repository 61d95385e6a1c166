// Marks a face in the scene mask, and sums the mask up for the cells of a mesh.
#pragma once

#include "base/orientation.h"
#include "gloaming/align/models/mesh_models.h"

namespace lowlux::gloaming::align {

// The rectangle, clipped to the mask and grown by up to half its size while the masked region goes
// on, but not past the chin. Its edges then move out to halfway between the grid's nodes.
Rect FaceRegionGrow(Rect face, ConstPlane<u8> mask, OrientationCode orientation);

// Inside the rectangle, kMaskedValue becomes kFaceValue.
void MarkFaceRegion(Plane<u8> mask, const Rect& face);

MaskCellSummary SummariseMaskCells(ConstPlane<u8> mask);

}  // namespace lowlux::gloaming::align
