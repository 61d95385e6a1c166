// Makes a mesh continuous. Cells were fitted one by one and disagree where they meet; here the
// reliable ones prevail.
#pragma once

#include "gloaming/align/models/checked_fits.h"

namespace lowlux::gloaming::align {

// For each cell of the settings' grid, how far the number and spread of its points can be trusted;
// always above 0. Empty for fewer than 30 pairs, or without a mesh.
std::vector<float> ComputeCellWeights(const PointSetList& settings, PairSpan pairs, Size image);

// Moves every corner to the weighted mean of where the cells around it put it, and fits each cell
// to its four corners. A cell whose new model is implausible keeps the old one.
void BlendCellModels(std::span<Model> cells, std::span<const float> weights, int side, Size image);

}  // namespace lowlux::gloaming::align
