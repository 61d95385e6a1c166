/*
 * Selects the frames to merge and shrinks the shared rectangle frame by frame. With filled grids,
 * coveredBy walks the cells at quarter size and narrows one range of columns and one of rows.
 * Otherwise overhangOf maps the picture's four corners through the model, and the largest excess
 * on each side becomes a margin.
 */
#include "gloaming/control/motion/coverage.h"

namespace lowlux::gloaming {
namespace {

// Narrows `covered` to leave out those quarter-size pixels of a cell that fall outside the frame.
void narrowToCell(Range& covered, int cellStart, int side, i32 nodePosition, int length) {
  const int cellEnd = std::min(cellStart + side, length);
  // The cell is taken to move as a whole with its first node. In the first cell, a node at -2560,
  // 10 pixels outside, becomes -640 at quarter size and then -3, as the shift rounds down, so
  // `begin` rises to 3.
  const int shift = (quarteredPosition(nodePosition) >> 8) - cellStart;
  if (cellStart + shift < 0) covered.begin = std::max(covered.begin, std::min(-shift, cellEnd));
  // A position in the last column already counts as beyond. With a length of 100 and no motion,
  // `end` becomes 99, which the safety margin turns into 4 * 98 = 392.
  const int firstBeyond = std::max(length - 1 - shift, cellStart);
  if (firstBeyond < cellEnd) covered.end = std::min(covered.end, firstBeyond);
}

// In full-size pixels, and a quarter-size pixel short of every bound that has moved.
Range withSafetyMargin(Range covered, int length) {
  return {4 * (covered.begin + (covered.begin > 0)), 4 * (covered.end - (covered.end < length))};
}

Rect coveredBy(const MotionGrid& grid, int step, Size size) {
  const int side = step / 4;
  const Size quarter = quarterOf(size);
  Range columns{0, quarter.width}, rows{0, quarter.height};
  for (int row = 0; row * side < quarter.height; ++row) {
    for (int column = 0; column * side < quarter.width; ++column) {
      narrowToCell(columns, column * side, side, grid.x.at(column, row), quarter.width);
      narrowToCell(rows, row * side, side, grid.y.at(column, row), quarter.height);
    }
  }
  columns = withSafetyMargin(columns, quarter.width);
  rows = withSafetyMargin(rows, quarter.height);
  return {columns.begin, rows.begin, columns.end, rows.end};
}

// How far the reference's corners reach beyond each side of the frame.
struct Overhang {
  int left = 0, top = 0, right = 0, bottom = 0;
};

Overhang overhangOf(const Model& m, Size size) {
  const auto corner = [&m](int column, int row) {
    constexpr float kFar = 1 << 24;
    const float x = static_cast<float>(column), y = static_cast<float>(row);
    const float w = m[6] * x + m[7] * y + m[8];
    // The bound of 2^24 keeps large quotients within int, and the negations and subtractions below
    // as well, when `w` comes close to 0.
    return Point<int>{roundTo<int>(std::clamp((m[0] * x + m[1] * y + m[2]) / w, -kFar, kFar)),
                      roundTo<int>(std::clamp((m[3] * x + m[4] * y + m[5]) / w, -kFar, kFar))};
  };
  const auto [width, height] = size;
  const Point<int> topLeft = corner(0, 0), topRight = corner(width, 0);
  const Point<int> bottomLeft = corner(0, height), bottomRight = corner(width, height);
  return {std::max({-topLeft.x, -bottomLeft.x, 0}), std::max({-topLeft.y, -topRight.y, 0}),
          std::max({topRight.x, bottomRight.x, width}) - width,
          std::max({bottomLeft.y, bottomRight.y, height}) - height};
}

// A side of 1000 allows overhangs below 93. For a side under 264 the bound is 0 or less, so no
// frame is near.
bool isNear(const Overhang& overhang, Size size) {
  return std::max(overhang.left, overhang.right) < size.width / 8 - 32 &&
         std::max(overhang.top, overhang.bottom) < size.height / 8 - 32;
}

Rect inside(const Overhang& overhang, Size size) {
  // Overhangs of 1 or 2 pixels are ignored, and 3 becomes 4 to keep the margins even.
  const auto even = [](int margin) { return margin > 2 ? roundUp(margin, 2) : 0; };
  return {even(overhang.left), even(overhang.top), size.width - even(overhang.right),
          size.height - even(overhang.bottom)};
}

}  // namespace

Coverage coverageOf(const Alignment& alignment, int refIndex, Size size) {
  Coverage coverage{{}, Rect::of(size)};
  Rect& valid = coverage.validRect;
  for (int i = 0; i < std::ssize(alignment.status); ++i) {
    // The reference is kept whatever its status, and it does not narrow the rectangle.
    if (i != refIndex) {
      if (!alignment.isUsable(i)) continue;
      if (alignment.grids.done) {
        valid = valid.intersected(coveredBy(alignment.grids.frames[i], alignment.grids.step, size));
      } else {
        const Overhang overhang = overhangOf(alignment.models[i], size);
        valid = valid.intersected(inside(overhang, size));
        if (!isNear(overhang, size)) continue;
      }
    }
    coverage.frames.push_back(i);
  }
  return coverage;
}

}  // namespace lowlux::gloaming
