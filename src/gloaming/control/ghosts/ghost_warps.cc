/*
 * Resamples a reduced three-plane image along a motion grid, filling each destination cell from
 * where the grid places it in the source. Grid positions are in full-size pixels with eight bits
 * of fraction, so both warps scale the positions and the cell side down to the reduced image
 * first. A cell writes only its own pixels and reads only the source and the grid, which lets rows
 * of cells run side by side.
 */
#include "gloaming/control/ghosts/ghost_warps.h"

#include "gloaming/control/bilinear_q8.h"
#include "gloaming/control/merge/warp_sampling.h"
#include "gloaming/denoise/bands.h"

namespace lowlux::gloaming {
namespace {

using ToByte = RoundMix<16, 255>;

constexpr u8 kOutsideColour[] = {255, 10, 10};

// Calls visit(column, row, cell) for the cells of a grid, cut off at the image's edges; rows of
// cells side by side.
template <typename Visit>
void forEachCell(Size image, int side, Visit visit) {
  forRows({0, ceilDiv(image.height, side)}, [&](int row) {
    for (int column = 0; column * side < image.width; ++column) {
      visit(column, row, clippedTo(Rect::at({column * side, row * side}, {side, side}), image));
    }
  });
}

CellCorners halved(const CellCorners& c) {
  return {halvedPosition(c.topLeft), halvedPosition(c.topRight), halvedPosition(c.bottomLeft),
          halvedPosition(c.bottomRight)};
}

int nearestPixel(i32 position, int pixels) {
  // Half a pixel is added before the shift, so 384 (1.5 pixels) gives 512 >> 8 = 2. The clamp
  // repeats the border for positions outside.
  return std::clamp((position + kQ8One / 2) >> 8, 0, pixels - 1);
}

void shiftCell(Plane<const u8> src, Point<i32> position, u8 outside, Plane<u8> cell) {
  constexpr int kUsualSide = kGridStep / 4;
  const auto liesInside = [&](Point<int> corner, int side) {
    return Rect::at(corner, {side + 1, side + 1}).liesIn(src.size());
  };
  // The shift rounds down, so a position of -1 becomes pixel -1 and fails the check instead of
  // passing as pixel 0.
  const Point<int> corner{position.x >> 8, position.y >> 8};
  if (cell.size() == Size{kUsualSide, kUsualSide} && liesInside(corner, kUsualSide)) {
    return sampleShiftedSquare<kUsualSide, 1>(src, position, cell.data, cell.pitch, ToByte());
  }
  // Near an edge each pixel is judged alone. In an image 100 wide, a cell that lands on column 96
  // samples 96 to 98, while 99 lacks a right neighbour and takes the outside colour.
  for (int y = 0; y < cell.height; ++y) {
    for (int x = 0; x < cell.width; ++x) {
      const Point<int> pixel{x, y};
      if (liesInside(corner + pixel, 1)) {
        sampleShiftedSquare<1, 1>(src, position + pixel * kQ8One, &cell.at(x, y), 0, ToByte());
      } else {
        cell.at(x, y) = outside;
      }
    }
  }
}

}  // namespace

void WarpHalfByGrid(const ImageRecord& src, const MotionGrid& grid, ImageRecord dst, int step) {
  const int side = step / 2;
  const Size size = sizeOf(src);
  const ConstPlane<u8> from[] = {planeOf(src, 0), planeOf(src, 1), planeOf(src, 2)};
  const Plane<u8> to[] = {planeOf(dst, 0), planeOf(dst, 1), planeOf(dst, 2)};
  forEachCell(size, side, [&](int column, int row, const Rect& cell) {
    const CellCorners xs = halved(cornersOf(grid.x, column, row));
    const CellCorners ys = halved(cornersOf(grid.y, column, row));
    for (int y = cell.top; y < cell.bottom; ++y) {
      for (int x = cell.left; x < cell.right; ++x) {
        const int i = x - cell.left, j = y - cell.top;
        const int fromX = nearestPixel(positionInCell(xs, i, j, side), size.width);
        const int fromY = nearestPixel(positionInCell(ys, i, j, side), size.height);
        to[0].at(x, y) = from[0].at(fromX, fromY);
        // One chroma sample serves 2 x 2 pixels, so only the pixel with even coordinates writes
        // it.
        if (x % 2 != 0 || y % 2 != 0) continue;
        for (const int p : {1, 2}) to[p].at(x / 2, y / 2) = from[p].at(fromX / 2, fromY / 2);
      }
    }
  });
}

void WarpQuarterByCells(const ImageRecord& src, const MotionGrid& grid, ImageRecord dst, int step) {
  for (int p = 0; p < 3; ++p) {
    const ConstPlane<u8> from = planeOf(src, p);
    const Plane<u8> to = planeOf(dst, p);
    forEachCell(from.size(), step / 4, [&](int column, int row, const Rect& cell) {
      // Only the top left node counts here; nothing is interpolated between nodes.
      const Point<i32> position{quarteredPosition(grid.x.at(column, row)),
                                quarteredPosition(grid.y.at(column, row))};
      shiftCell(from, position, kOutsideColour[p], to.crop(cell));
    });
  }
}

}  // namespace lowlux::gloaming
