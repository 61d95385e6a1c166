/*
 * Thins lists of corners in place, by strength, by distance to each other and by their place in
 * the image, and fills sparse ones with random points. Sharing out over an area ranks all corners,
 * deals them into cells, takes the strong ones of each cell and completes the number from the
 * rest, with Harris responses to rank the most crowded. Suppression relies on reading order and on
 * corner scores as responses, so it has to run before anything that sorts the list or replaces the
 * responses.
 */
#include "gloaming/align/points/selection.h"

#include <cmath>
#include <vector>

#include "gloaming/align/types/random_table.h"
#include "gloaming/align/types/slopes.h"

namespace lowlux::gloaming::align {
namespace {

constexpr int kRandomPointMargin = 22;

// Cells are a multiple of 4 pixels long, and the last takes what remains.
int cellIndexOf(int offset, int length, int side) {
  // A length of 1000 over 8 cells gives 125, rounded down to 124; offset 999 would fall in cell 8
  // and is held at 7, which is 132 long. Below 4 pixels per cell the length rounds to 0, and
  // everything goes to the last cell instead of dividing by zero.
  const int cell = roundDown(length / side, 4);
  return cell > 0 ? std::min(offset / cell, side - 1) : side - 1;
}

// Points keep their order within a cell, so a list sorted by response gives cells whose index is a
// rank.
std::vector<Keypoints> groupByCell(const Keypoints& keypoints, const Rect& area, int side) {
  std::vector<Keypoints> cells(side * side);
  for (const Keypoint& point : keypoints) {
    // Drops points outside the area, whose offsets could be negative or past the last cell.
    if (Rect::at({point.x, point.y}, {1, 1}).intersected(area).empty()) continue;
    const int row = cellIndexOf(point.y - area.top, area.height(), side);
    cells[row * side + cellIndexOf(point.x - area.left, area.width(), side)].Append(point);
  }
  return cells;
}

// Whether no corner in the window around corner i is stronger. Those that are not, as far as the
// search gets, are marked as beaten.
bool beatsNeighbours(const Keypoints& keypoints, int i, int reach, std::vector<u8>& beaten) {
  const Keypoint& centre = keypoints[i];
  // Compares whole numbers, so 20.9 and 20.2 tie. Responses below 1, as Harris gives, would all
  // tie.
  const auto strengthOf = [](const Keypoint& point) { return truncateTo<int>(point.response); };
  const auto placeOf = [](const Keypoint& point) { return std::pair(point.y, point.x); };
  const Keypoint* other = keypoints.begin();
  for (int y = centre.y - reach; y <= centre.y + reach; ++y) {
    // Jumps to the first corner of this row that is inside the window. Each search starts where
    // the last one ended, which works only in reading order.
    other = std::ranges::lower_bound(other, keypoints.end(), std::pair(y, centre.x - reach), {},
                                     placeOf);
    for (; other != keypoints.end() && placeOf(*other) <= std::pair(y, centre.x + reach); ++other) {
      if (other == &centre) continue;
      if (strengthOf(centre) < strengthOf(*other)) return false;
      // Equals are marked too, which is how the earlier of two wins. A weaker one is spared its
      // own search.
      beaten[other - keypoints.begin()] = true;
    }
  }
  return true;
}

}  // namespace

void SortByResponse(Keypoints& keypoints) {
  // The negated response puts the strongest first in an ascending sort, and the index decides
  // between equals.
  std::vector<std::pair<float, int>> order;
  for (int i = 0; i < keypoints.size(); ++i) order.emplace_back(-keypoints[i].response, i);
  std::ranges::sort(order);
  const Keypoints unsorted = keypoints;
  std::ranges::transform(order, keypoints.edit().begin(),
                         [&](const auto& rank) { return unsorted[rank.second]; });
}

void RetainBest(Keypoints& keypoints, int count, bool keepOrder) {
  if (count <= 0) return keypoints.Clear();
  // A list that is short enough is not sorted, even without keepOrder.
  if (keypoints.size() <= count) return;
  if (!keepOrder) {
    SortByResponse(keypoints);
    return keypoints.Resize(count);
  }
  Keypoints ranked = keypoints;
  const std::span<Keypoint> order = ranked.edit();
  // Only the response at place count is needed, not a full sort. For 9, 5, 7, 5 and a count of 3
  // it is 5, and all four points stay.
  std::ranges::nth_element(order, order.begin() + count - 1, std::greater(), &Keypoint::response);
  const float weakest = order[count - 1].response;
  keypoints = filtered(keypoints, [&](const Keypoint& point) { return point.response >= weakest; });
}

void FilterByBorder(Keypoints& keypoints, Size image, int border) {
  if (border < 1) return;
  // No pixel can be far enough from both edges. With a border of 31, a short side of 62 clears the
  // list, and one of 100 leaves 31 to 69.
  if (2 * border >= std::min(image.width, image.height)) return keypoints.Clear();
  keypoints = filtered(keypoints, [&](const Keypoint& point) {
    return border <= point.x && point.x <= image.width - border &&  //
           border <= point.y && point.y <= image.height - border;
  });
}

void SuppressNonMaxima(Keypoints& keypoints, int window) {
  std::vector<u8> beaten(keypoints.size());
  Keypoints kept;
  for (int i = 0; i < keypoints.size(); ++i) {
    if (!beaten[i] && beatsNeighbours(keypoints, i, window / 2, beaten)) kept.Append(keypoints[i]);
  }
  keypoints = kept;
}

void HarrisResponses(ConstPlane<u8> image, Keypoints& keypoints, int block, float k) {
  // A Sobel slope on bytes is at most 4 * 255, so this brings each sum of squares to at most 1
  // once squared. The response is of fourth order in the slopes and takes the scale four times.
  const float scale = 1.f / (4 * block * 255);
  for (Keypoint& point : keypoints.edit()) {
    const Rect area = Rect::at({point.x - block / 2, point.y - block / 2}, {block, block});
    i64 xx = 0, xy = 0, yy = 0;
    for (int y = area.top; y < area.bottom; ++y) {
      for (int x = area.left; x < area.right; ++x) {
        const auto [dx, dy] = Sobel::at(image, x, y);
        xx += dx * dx;
        xy += dx * dy;
        yy += dy * dy;
      }
    }
    const float a = xx, b = yy, c = xy;
    point.response = (a * b - c * c - k * (a + b) * (a + b)) * (scale * scale * scale * scale);
  }
}

void distributeOverArea(Keypoints& keypoints, ConstPlane<u8> image, const Rect& area, int side,
                        int target, int perCell) {
  if (keypoints.empty()) return;
  SortByResponse(keypoints);
  // With enough corners, strong means at least 40% of the response at place target: 20 when that
  // is 50. With fewer, all of them pass.
  const float strong = keypoints.size() >= target ? keypoints[target - 1].response / 2.5f
                                                  : keypoints[keypoints.size() - 1].response;
  Keypoints chosen, runnersUp, crowdedOut;
  for (const Keypoints& cell : groupByCell(keypoints, area, side)) {
    // With a perCell of 3, strong corners at ranks 0 to 2 are chosen, weak ones there and ranks 3
    // to 5 are runners-up, and the rest are crowded out.
    for (int rank = 0; rank < cell.size(); ++rank) {
      const bool isChosen = rank < perCell && cell[rank].response >= strong;
      (isChosen ? chosen : rank < 2 * perCell ? runnersUp : crowdedOut).Append(cell[rank]);
    }
  }

  // Harris responses are far smaller than corner scores, so the runners-up come first.
  const int quota = std::max(target - chosen.size(), target / 5);
  // Limits the costly Harris sums to twice the places open. The quota never drops below a fifth of
  // the target, so the total may exceed it: 192 chosen of 200 still get up to 40 more.
  RetainBest(crowdedOut, 2 * quota);
  HarrisResponses(image, crowdedOut);
  RetainBest(crowdedOut, quota);
  runnersUp.AppendRange(crowdedOut);
  RetainBest(runnersUp, quota);
  chosen.AppendRange(runnersUp);
  keypoints = chosen;
}

void DistributeOverGrid(Keypoints& keypoints, ConstPlane<u8> image, int side, int target) {
  // Two thirds of the target, spread over the cells, but at least 3: a target of 1500 gives 16 for
  // each of 64 cells, and 200 gives 3.
  const int perCell = std::max(roundTo<int>(2.f * target / (3 * side * side)), 3);
  distributeOverArea(keypoints, image, Rect::of(image.size()), side, target, perCell);
}

Keypoints FillCellRandom(ConstPlane<u8> image, int needed, const Rect& cell, int& cursor) {
  Keypoints candidates = Keypoints::CreateWithSize(2 * needed);
  for (Keypoint& candidate : candidates.edit()) {
    // Once the table is used up, the remaining candidates stay at (0, 0) with response 0, and so
    // rank last.
    if (cursor >= std::ssize(kRandomPositions)) break;
    const int draw = kRandomPositions[cursor++];
    // One draw sets both coordinates. In a cell 100 wide from 200, a draw of 1234 gives 1234 % 99
    // = 46, so x is 246. The lower limit of 1 avoids a remainder by zero in narrow cells.
    const int x = cell.left + draw % std::max(cell.width() - 1, 1);
    const int y = cell.top + draw % std::max(cell.height() - 1, 1);
    if (std::min({x, y, image.width - x, image.height - y}) < kRandomPointMargin) continue;
    const auto [dx, dy] = Sobel::at(image, x, y);
    candidate = {x, y, std::sqrt(static_cast<float>(dx * dx + dy * dy))};
  }
  RetainBest(candidates, needed);
  return candidates;
}

void FillGridRandom(ConstPlane<u8> image, Keypoints& keypoints, int target, Size grid) {
  const Size cellSize{ceilDiv(image.width, grid.width), ceilDiv(image.height, grid.height)};
  const auto indexOf = [](int at, int cell, int count) {
    return std::min(truncateTo<int>(at * (1.f / cell)), count - 1);
  };
  std::vector<Keypoints> cells(grid.area());
  for (const Keypoint& point : keypoints) {
    const int row = indexOf(point.y, cellSize.height, grid.height);
    cells[row * grid.width + indexOf(point.x, cellSize.width, grid.width)].Append(point);
  }

  const int share = target / static_cast<int>(grid.area());
  // Shared by all cells, so that each reads on in the table and does not repeat the draws of the
  // one before.
  int cursor = 0;
  keypoints.Clear();
  for (int i = 0; i < grid.area(); ++i) {
    const Point<int> origin{i % grid.width * cellSize.width, i / grid.width * cellSize.height};
    const Rect cell = clippedTo(Rect::at(origin, cellSize), image.size());
    // Must come before the fill, so that the number still needed is never negative.
    RetainBest(cells[i], share);
    keypoints.AppendRange(cells[i]);
    keypoints.AppendRange(FillCellRandom(image, share - cells[i].size(), cell, cursor));
  }
}

}  // namespace lowlux::gloaming::align
