// A mesh of local models, which follows parallax and moving subjects where one model cannot. It is
// built coarse to fine, from 3 x 3 cells over 6 x 6 to 12 x 12. Cells are listed row by row.
#pragma once

#include "gloaming/align/models/checked_fits.h"
#include "gloaming/align/models/global_model.h"

namespace lowlux::gloaming::align {

// For the cells of one level: what covers more than half of each, and the share that it covers.
template <int kSide>
struct CellLabels {
  std::array<Label, kSide * kSide> labels{};
  std::array<float, kSide * kSide> shares{};
};

struct MaskCellSummary {
  CellLabels<3> coarse;
  CellLabels<6> middle;
  CellLabels<12> fine;
};

// Without a mask the summary does not count.
struct SceneLabels {
  Plane<const u8> mask;
  MaskCellSummary summary;
};

struct MeshModels {
  Model global;
  Model masked;  // these two only with a mask
  Model face;
  std::vector<Model> cells;  // none without a mesh
};

// The mesh of the settings' grid side: 3, 6 or 12. Where the pairs bear no local models, all are
// the global affine one; where not even that, the result is kTooFewPairs or kNoGlobalModel, and all
// are the identity.
[[nodiscard]] Result EstimateMeshModels(const PointSetList& settings, const SceneLabels& scene,
                                        MatchedPairs pairs, Size image, MeshModels& models);
// The same, or only a global model, by FitCheckedModel, when the settings ask for no mesh.
[[nodiscard]] Result EstimateFrameModels(const PointSetList& settings, const SceneLabels& scene,
                                         const MatchedPairs& pairs, Size image, MeshModels& models);

// Refits the cells that hold more than five pairs. With `labels`, labelled cells stay and those
// with fewer pairs take the global model.
void EstimateMeshLevel(const PointSetList& settings, std::span<FittedModel> cells, int side,
                       const FittedModel& global, std::span<const Label> labels, PairSpan pairs,
                       Size image);

// Pulls each of the models' values towards those of the four neighbouring cells.
std::vector<Model> SmoothCellModels(std::span<const FittedModel> cells, int side);

}  // namespace lowlux::gloaming::align
