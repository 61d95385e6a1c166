/*
 * Builds the models of a frame's grid cells from matched pairs. A global fit supplies the 3 x 3
 * start and drops pairs that fit no region; each finer level then copies every cell to four and
 * refits those with enough pairs, so that a cell without a good fit falls back on a coarser model.
 * The finest level is smoothed by solving a linear system over the grid, and for some grid sizes
 * blended by weights. When the global step fails, the mesh is filled with one and the same model.
 */
#include "gloaming/align/models/mesh_models.h"

#include "gloaming/align/models/cell_blend.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kMinPairsPerCell = 6;

// Solves (I + 0.1 L) x = b for the Laplacian L of a square grid. The matrix is a band that reaches
// `side` elements from its diagonal, and so are its LU factors.
class GridSmoother {
 public:
  explicit GridSmoother(int side)
      : side_(side), count_(side * side), band_(count_ * (2 * side + 1)) {
    for (int i = 0; i < count_; ++i) {
      // Added rather than assigned, because links from earlier cells have already raised this
      // element. A corner ends at 1.2, an inner cell at 1.4. Each row sums to 1, so equal values
      // stay equal but for the addend in reciprocalOf.
      at(i, i) += 1;
      // The last cell of a row has no right neighbour; cell i + 1 starts the next row.
      if (i % side + 1 < side) link(i, i + 1);
      if (i + side < count_) link(i, i + side);
    }
    // LU in place, without row swaps: each diagonal element exceeds the sum of the others in its
    // row by 1, so no pivot comes near zero. The lower factor's diagonal of ones is not stored.
    for (int k = 0; k < count_; ++k) {
      for (int i = k + 1; i < bandEnd(k); ++i) {
        at(i, k) /= at(k, k);
        for (int j = k + 1; j < bandEnd(k); ++j) at(i, j) -= at(i, k) * at(k, j);
      }
    }
  }

  void solve(std::span<double> x) {
    // Forward through the lower factor, then backward through the upper one. The factors stay
    // unchanged, so one smoother serves many right sides.
    for (int i = 0; i < count_; ++i) {
      for (int j = std::max(i - side_, 0); j < i; ++j) x[i] -= at(i, j) * x[j];
      x[i] *= reciprocalOf(1);  // the diagonal of the lower factor
    }
    for (int i = count_ - 1; i >= 0; --i) {
      for (int j = i + 1; j < bandEnd(i); ++j) x[i] -= at(i, j) * x[j];
      x[i] *= reciprocalOf(at(i, i));
    }
  }

 private:
  static constexpr double kStiffness = 0.1;

  // The addend is part of the result: it takes some 2e-7 off the models.
  static double reciprocalOf(double pivot) { return 1 / (pivot + 1e-7); }

  // Valid only for |i - j| <= side. With side 3 a row holds 7 elements: at(0, 3) is element 6, the
  // last of row 0, and at(3, 0) is element 21, the first of row 3.
  double& at(int i, int j) { return band_[i * (2 * side_ + 1) + side_ + j - i]; }
  int bandEnd(int i) const { return std::min(i + side_ + 1, count_); }
  void link(int i, int j) {
    at(i, i) += kStiffness;
    at(j, j) += kStiffness;
    at(i, j) = at(j, i) = -kStiffness;
  }

  // The constructor computes count_ from `side` and band_ from count_, so this order of
  // declaration matters.
  int side_;
  int count_;
  std::vector<double> band_;
};

// Each cell becomes four.
std::vector<FittedModel> subdivided(std::span<const FittedModel> cells, int side) {
  std::vector<FittedModel> finer;
  for (int row = 0; row < 2 * side; ++row) {
    for (int column = 0; column < 2 * side; ++column) {
      // Cell (3, 4) of a 6 x 6 grid comes from 3 / 2 * 3 + 4 / 2 = 5 in the 3 x 3 grid.
      finer.push_back(cells[row / 2 * side + column / 2]);
    }
  }
  return finer;
}

std::span<const Label> labelsOf(const SceneLabels& scene, int side) {
  // EstimateMeshLevel takes an empty span to mean that there are no labels.
  if (scene.mask.empty()) return {};
  if (side == 6) return scene.summary.middle.labels;
  return scene.summary.fine.labels;
}

std::vector<Model> refinedCells(const PointSetList& settings, const SceneLabels& scene,
                                const GlobalModels& coarse, PairSpan pairs, Size image) {
  // The regions are taken as they are here; only finer grids pass through the smoothing.
  if (settings.gridSide == kRegionsPerSide) {
    std::vector<Model> regions;
    for (const FittedModel& model : coarse.regions) regions.push_back(model.as<float>());
    return regions;
  }
  std::vector<FittedModel> cells(coarse.regions.begin(), coarse.regions.end());
  // A side of 12 runs through 6 first, whose results are the fallback for the cells of 12.
  for (int side = 2 * kRegionsPerSide; side <= settings.gridSide; side *= 2) {
    cells = subdivided(cells, side / 2);
    EstimateMeshLevel(settings, cells, side, coarse.global, labelsOf(scene, side), pairs, image);
  }
  return SmoothCellModels(cells, settings.gridSide);
}

MeshModels uniformMesh(const Model& model, int side) {
  return {model, model, model, std::vector(side * side, model)};
}

}  // namespace

void EstimateMeshLevel(const PointSetList& settings, std::span<FittedModel> cells, int side,
                       const FittedModel& global, std::span<const Label> labels, PairSpan pairs,
                       Size image) {
  const std::vector<MatchedPairs> pairsByCell = CellGrid::covering(image, side).group(pairs);
  for (int cell = 0; cell < side * side; ++cell) {
    // Such a cell keeps the model inherited from the coarser level, however many pairs it holds.
    if (!labels.empty() && labels[cell] != Label::kNone) continue;
    if (pairsByCell[cell].size() >= kMinPairsPerCell) {
      // A fit that is rejected leaves the inherited model in place.
      cells[cell] = fitPlausibleModel(settings.modelType, pairsByCell[cell]).value_or(cells[cell]);
    } else if (!labels.empty()) {
      cells[cell] = global;
    }
  }
}

std::vector<Model> SmoothCellModels(std::span<const FittedModel> cells, int side) {
  assert(std::ssize(cells) == side * side);
  GridSmoother smoother(side);
  std::vector<Model> smoothed(cells.size());
  std::vector<double> values(cells.size());
  constexpr int kFreeValues = 8;  // the ninth stays 1
  // One value at a time across all cells: the grid's equations are the same for each, so they are
  // factored once.
  for (int p = 0; p < kFreeValues; ++p) {
    for (std::size_t i = 0; i < cells.size(); ++i) values[i] = cells[i][p];
    smoother.solve(values);
    for (std::size_t i = 0; i < cells.size(); ++i) smoothed[i][p] = static_cast<float>(values[i]);
  }
  return smoothed;
}

Result EstimateMeshModels(const PointSetList& settings, const SceneLabels& scene,
                          MatchedPairs pairs, Size image, MeshModels& models) {
  const int side = settings.gridSide;
  assert(side == 3 || side == 6 || side == 12);
  GlobalModels coarse;
  const Result result =
      EstimateGlobalModel(pairs, {scene.mask, scene.summary.coarse.labels}, image, coarse);
  if (result == kNoLocalModels && CheckModelSanity(coarse.global)) {
    models = uniformMesh(coarse.global.as<float>(), side);
    return kOk;
  }
  if (result != kOk) {
    models = uniformMesh({}, side);
    // The global model was found but failed the sanity check, so callers get kNoGlobalModel and
    // never see kNoLocalModels.
    return result == kNoLocalModels ? kNoGlobalModel : result;
  }

  models = {coarse.global.as<float>(), coarse.masked.as<float>(), coarse.face.as<float>(),
            refinedCells(settings, scene, coarse, pairs, image)};
  if (side != 6) {
    const std::vector<float> weights = ComputeCellWeights(settings, pairs, image);
    if (!weights.empty()) BlendCellModels(models.cells, weights, side, image);
  }
  return kOk;
}

Result EstimateFrameModels(const PointSetList& settings, const SceneLabels& scene,
                           const MatchedPairs& pairs, Size image, MeshModels& models) {
  if (settings.meshLevel >= 0) {
    return EstimateMeshModels(settings, scene, pairs, image, models);
  }
  // Clears cells left from an earlier call, as an empty list stands for no mesh.
  models = {};
  return FitCheckedModel(settings, pairs, models.global, settings.fitThreshold);
}

}  // namespace lowlux::gloaming::align
