#include "core/track/corners.h"

#include <algorithm>

#include "base/owned_plane.h"
#include "kernels/gradients.h"

namespace lowlux {
namespace {

constexpr int kMargin = 10;
constexpr i32 kMinResponse = 153;

// Where cell `index` of `cells` begins along a side; the first cells share the remainder.
int cellStart(int side, int cells, int index) {
  const int inner = std::max(side - 2 * kMargin, 0);
  return kMargin + index * (inner / cells) + std::min(index, inner % cells);
}

// The sums of gx gx, gx gy and gy gy down the rows y - 1 .. y + 1, from column `left` on.
void sumProductsDown(ConstPlane<i8> gx, ConstPlane<i8> gy, int left, int y, Plane<i32> sums) {
  const i8 *x0 = &gx.at(left, y - 1), *x1 = &gx.at(left, y), *x2 = &gx.at(left, y + 1);
  const i8 *y0 = &gy.at(left, y - 1), *y1 = &gy.at(left, y), *y2 = &gy.at(left, y + 1);
  i32 *xx = sums.row(0), *xy = sums.row(1), *yy = sums.row(2);
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int i = 0; i < sums.width; ++i) {
    xx[i] = x0[i] * x0[i] + x1[i] * x1[i] + x2[i] * x2[i];
    xy[i] = x0[i] * y0[i] + x1[i] * y1[i] + x2[i] * y2[i];
    yy[i] = y0[i] * y0[i] + y1[i] * y1[i] + y2[i] * y2[i];
  }
}

// The corner responses of one cell, from which peaks are taken one by one. A cell keeps the margin
// from the border, so each of its pixels has all eight neighbours.
class Cell {
 public:
  Cell(MemoryManager* memory, ConstPlane<i8> gx, ConstPlane<i8> gy, const Rect& area)
      : area_(area), responses_(memory, area.size()) {
    const int width = area.width();
    OwnedPlane<i32> columns(memory, {width + 2, 3});
    const i32 *xx = columns.row(0), *xy = columns.row(1), *yy = columns.row(2);
    for (int y = area.top; y < area.bottom; ++y) {
      sumProductsDown(gx, gy, area.left - 1, y, columns);
      i32* const out = responses_.row(y - area.top);
      LOWLUX_INDEPENDENT_ITERATIONS
      for (int x = 0; x < width; ++x) {
        const auto across = [x](const i32* sums) { return sums[x] + sums[x + 1] + sums[x + 2]; };
        const i32 response = StructureTensor{across(xx), across(xy), across(yy)}.cornerness() >> 1;
        out[x] = response >= kMinResponse ? response : 0;
      }
    }
  }

  // The first in reading order among equals.
  Corner strongest() const {
    const i32* const begin = responses_.data;
    const i32* const end = begin + area_.size().area();
    i32 peak = 0;
    for (const i32* response = begin; response != end; ++response) peak = std::max(peak, *response);
    const int index = static_cast<int>(std::find(begin, end, peak) - begin);
    return {area_.left + index % area_.width(), area_.top + index / area_.width(), peak};
  }

  void clearDisc(const Corner& centre, int radius) {
    const Rect box = area_.intersected(
        {centre.x - radius, centre.y - radius, centre.x + radius, centre.y + radius});
    for (int y = box.top; y < box.bottom; ++y) {
      const i64 reach = i64{radius} * radius - i64{y - centre.y} * (y - centre.y);
      for (int x = box.left; x < box.right; ++x) {
        if (i64{x - centre.x} * (x - centre.x) < reach) {
          responses_.at(x - area_.left, y - area_.top) = 0;
        }
      }
    }
  }

 private:
  Rect area_;
  OwnedPlane<i32> responses_;
};

// Adds a peak to the list, or puts it in the place of a weaker corner: the one near it, or in a
// full list the weakest. Returns the corner that now stands for its neighbourhood, or null when the
// list is full of stronger ones.
const Corner* offer(std::vector<Corner>& corners, const Corner& peak, int radius, int maxPoints) {
  auto rival = std::ranges::find_if(corners, [&](const Corner& other) {
    const i64 dx = other.x - peak.x;
    const i64 dy = other.y - peak.y;
    return dx * dx + dy * dy < i64{radius} * radius;
  });
  if (rival == corners.end()) {
    if (std::ssize(corners) < maxPoints) return &corners.emplace_back(peak);
    rival = std::ranges::min_element(corners, {}, &Corner::response);
    if (rival == corners.end() || rival->response >= peak.response) return nullptr;
  }
  if (rival->response < peak.response) *rival = peak;
  return &*rival;
}

}  // namespace

std::vector<Corner> detectCorners(MemoryManager* memory, ConstPlane<i8> gx, ConstPlane<i8> gy,
                                  const CornerGrid& grid) {
  std::vector<Corner> corners;
  if (grid.cols < 1 || grid.rows < 1) return corners;

  const auto [width, height] = gx.size();
  const int radius = std::max(width, height) / std::max(grid.cols, grid.rows) / 4;
  for (int row = 0; row < grid.rows; ++row) {
    for (int col = 0; col < grid.cols; ++col) {
      const Rect area{cellStart(width, grid.cols, col), cellStart(height, grid.rows, row),
                      cellStart(width, grid.cols, col + 1), cellStart(height, grid.rows, row + 1)};
      if (area.empty()) continue;
      Cell cell(memory, gx, gy, area);
      for (int i = 0; i < grid.pointsPerCell; ++i) {
        const Corner peak = cell.strongest();
        if (peak.response == 0) break;
        const Corner* const kept = offer(corners, peak, radius, grid.maxPoints);
        if (!kept) break;
        cell.clearDisc(*kept, radius);
      }
    }
  }
  return corners;
}

}  // namespace lowlux
