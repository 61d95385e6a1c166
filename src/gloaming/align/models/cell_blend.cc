/*
 * Rates the cells of a mesh by the points that fall in them, then lets the better rated ones
 * decide where shared corners go. ComputeCellWeights adds up ratings from grids of 3, 6, 12 and so
 * on cells a side into one weight for each finest cell, row by row. BlendCellModels expects
 * weights in that same order and number, so the empty result for too few pairs must not be passed
 * to it. It gathers the weighted positions of all corners before it refits the first cell.
 */
#include "gloaming/align/models/cell_blend.h"

#include <bitset>

#include "gloaming/align/models/linear_algebra.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kMinPairsForWeights = 30;
// From the coarsest level to the finest; levels beyond the third use the last factor again.
constexpr float kLevelFactors[] = {0.2f, 0.3f, 0.5f};
constexpr float kBunched = 0.01f;  // the factor for points that say next to nothing about a cell

// Rounded up, so that `side` cells always cover the image: a width of 1000 in 3 gives 334, and the
// last cell is 332 wide.
Point<float> cellSizeOf(Size image, int side) {
  return {static_cast<float>(ceilDiv(image.width, side)),
          static_cast<float>(ceilDiv(image.height, side))};
}

// The coarsest level never gives 0, not even for a cell without points. That keeps every final
// weight above 0, at the least 0.2 * 0.3 * 0.01 = 0.0006, and Vertex::pair relies on it when it
// divides.
float countWeightOf(int points, int level) {
  if (points >= 10) return 1;
  if (points >= 6) return 0.6f;
  return level == 0 ? 0.3f : 0;
}

// Of the 3 x 3 parts of one of the image's 3 x 3 cells, how many hold a point.
int occupiedParts(PairSpan pairs, int cell, Size image) {
  const CellGrid parts = CellGrid::withCellsOf(cellSizeOf(image, 9), 9);
  std::bitset<9 * 9> occupied;
  for (const MatchedPair& pair : pairs) {
    const int part = parts.cellOf(pair.source);
    const int row = part / parts.side, column = part % parts.side;
    // Part 40, for example, is row 4, column 4 of the 9 x 9 and so belongs to cell 1 * 3 + 1 = 4.
    // The bitset counts a part once, however many points it holds.
    if (row / 3 * 3 + column / 3 == cell) occupied.set(part);
  }
  return static_cast<int>(occupied.count());
}

// 1 for points that fill their cell, less for a strip or a line.
float spreadFactorOf(PairSpan pairs, const CellGrid& grid) {
  // With one point the divisor count - 1 below would be 0.
  if (pairs.size() < 2) return kBunched;
  // Measured in cells rather than pixels, so that the limits below hold for any image size.
  const auto inCells = [&](const MatchedPair& pair) {
    return Point<double>{pair.source.x * grid.cellsPerPixel.x,
                         pair.source.y * grid.cellsPerPixel.y};
  };
  const double count = static_cast<double>(pairs.size());
  Point<double> mean;
  for (const MatchedPair& pair : pairs) mean = mean + inCells(pair) * (1 / count);
  double xx = 0, xy = 0, yy = 0;
  for (const MatchedPair& pair : pairs) {
    const auto [x, y] = inCells(pair) - mean;
    xx += x * x / (count - 1);
    xy += x * y / (count - 1);
    yy += y * y / (count - 1);
  }
  double covariance[] = {xx, xy, xy, yy}, axes[2], directions[4];
  JacobiSvd({covariance, 2, 2, 2}, axes, {directions, 2, 2, 2});

  // A variance, in squared cells. Points spread evenly over a whole cell have about 1/12, or
  // 0.083, along each axis.
  constexpr double kWide = 0.02;
  constexpr double kMostElongated = 6;
  // The singular values of a covariance are the variances along its main axes, so a ratio of 6 is
  // a length about 2.4 times the width. The 1e-5 keeps the ratio finite for points on a line.
  const bool isRound = axes[0] / (axes[1] + 1e-5) < kMostElongated;
  // An even diagonal line is wide in both x and y, but elongated, and gets 0.3. A vertical one is
  // wide in y alone and gets 0.1.
  if (xx > kWide && yy > kWide) return isRound ? 1 : 0.3f;
  if (xx > kWide || yy > kWide) return isRound ? 0.5f : 0.1f;
  return kBunched;
}

// The weights of one level's cells. Spread is only looked at in a mesh of 3 x 3.
std::vector<float> levelWeightsOf(PairSpan pairs, const CellGrid& grid, int level, int meshSide,
                                  Size image) {
  std::vector<float> weights;
  for (const MatchedPairs& own : grid.group(pairs)) {
    // The number of weights so far is the index of the current cell, which needs `group` to return
    // the cells row by row, empty ones included.
    const int cell = static_cast<int>(weights.size());
    const bool isSpread = meshSide == 3 && occupiedParts(pairs, cell, image) >= 4;
    // In meshes other than 3 x 3 the spread factor is the same for all cells. It then cancels out
    // in the weighted means, and the point counts alone decide.
    weights.push_back(countWeightOf(own.size(), level) *
                      (isSpread ? spreadFactorOf(own, grid) : kBunched));
  }
  return weights;
}

// m[8] is not read but taken as 1, so the models must be normalised that way.
Point<float> mapped(const Model& m, Point<float> point) {
  const auto [x, y] = point;
  const float w = 1 / (m[6] * x + m[7] * y + 1);
  return {(m[0] * x + m[1] * y + m[2]) * w, (m[3] * x + m[4] * y + m[5]) * w};
}

// A corner of the mesh, shared by up to four cells. `targetSum` adds up where they map it, times
// their weights; pair() may be called only once weightSum is above 0.
struct Vertex {
  Point<float> position;
  Point<float> targetSum;
  float weightSum = 0;

  MatchedPair pair() const {
    return {position, {targetSum.x / weightSum, targetSum.y / weightSum}};
  }
};

std::vector<Vertex> verticesOf(int side, Size image) {
  const Point<float> cell = cellSizeOf(image, side);
  std::vector<Vertex> vertices;
  for (int row = 0; row <= side; ++row) {
    for (int column = 0; column <= side; ++column) {
      // The cells are rounded up, so the last corner can overshoot and is pulled back to the last
      // pixel: a width of 1000 in 3 gives 0, 334, 668 and 999.
      const Point<float> position{std::min<float>(column * cell.x, image.width - 1),
                                  std::min<float>(row * cell.y, image.height - 1)};
      vertices.push_back({position, {}});
    }
  }
  return vertices;
}

std::array<int, 4> verticesAround(int cell, int side) {
  // A row has one more vertex than it has cells, hence one extra for each row above. With side 3,
  // cell 4 has the vertices 5, 6, 9 and 10.
  const int topLeft = cell + cell / side;
  return {topLeft, topLeft + 1, topLeft + side + 1, topLeft + side + 2};
}

}  // namespace

std::vector<float> ComputeCellWeights(const PointSetList& settings, PairSpan pairs, Size image) {
  if (pairs.size() < kMinPairsForWeights || settings.meshLevel < 0) return {};
  const int side = settings.gridSide;
  std::vector<float> weights(side * side);
  for (int level = 0; level <= settings.meshLevel; ++level) {
    const int span = 1 << (settings.meshLevel - level);  // finest cells a side in one of the level
    // Coarse cells are whole multiples of the finest ones, so their borders coincide and each
    // finest cell lies in a single ancestor. With meshLevel 2 and 12 cells a side, the spans are
    // 4, 2 and 1; at span 2, column 7 belongs to column 3.
    const CellGrid grid = CellGrid::withCellsOf(cellSizeOf(image, side) * span, 3 << level);
    const std::vector<float> levelWeights = levelWeightsOf(pairs, grid, level, side, image);
    const auto ancestor = [&](int index) { return std::min(index / span, grid.side - 1); };
    for (int cell = 0; cell < side * side; ++cell) {
      weights[cell] += kLevelFactors[std::min(level, 2)] *
                       levelWeights[ancestor(cell / side) * grid.side + ancestor(cell % side)];
    }
  }
  return weights;
}

void BlendCellModels(std::span<Model> cells, std::span<const float> weights, int side, Size image) {
  assert(std::ssize(cells) == side * side && weights.size() == cells.size());
  std::vector<Vertex> vertices = verticesOf(side, image);
  for (int cell = 0; cell < side * side; ++cell) {
    for (const int index : verticesAround(cell, side)) {
      Vertex& vertex = vertices[index];
      // Reads the cells' old models, which is why the refit needs a loop of its own. If two cells
      // put a corner at x = 340 with weight 0.3 and at 344 with 0.1, it ends up at 136.4 / 0.4 =
      // 341.
      vertex.targetSum = vertex.targetSum + mapped(cells[cell], vertex.position) * weights[cell];
      vertex.weightSum += weights[cell];
    }
  }
  for (int cell = 0; cell < side * side; ++cell) {
    std::array<MatchedPair, 4> corners;
    std::ranges::transform(verticesAround(cell, side), corners.begin(),
                           [&](int index) { return vertices[index].pair(); });
    // Four corners in general position fix a homography exactly, so neighbours that both get one
    // meet along their shared edge. A cell that falls back to an affine model, or keeps its old
    // one, may still miss the corners.
    if (const auto model = fitPlausibleModel(ModelType::kHomography, corners)) {
      cells[cell] = model->as<float>();
    }
  }
}

}  // namespace lowlux::gloaming::align
