// Fetches one cell of a frame through its motion grid: pixel by pixel, or as four shifted
// quadrants. Positions are in Q8. Planes and blocks of two channels are two samples wide for each
// pixel.
#pragma once

#include <array>

#include "base/plane.h"
#include "gloaming/control/motion/motion_grid.h"

namespace lowlux::gloaming {

// The position of each pixel of a block.
struct PositionField {
  Plane<i32> x;
  Plane<i32> y;
};

// Interpolates between the corners of a cell whose nodes lie `side` pixels apart.
constexpr i32 positionInCell(const CellCorners& c, int x, int y, int side) {
  const i64 left = i64{side - y} * c.topLeft + i64{y} * c.bottomLeft;
  const i64 right = i64{side - y} * c.topRight + i64{y} * c.bottomRight;
  const i64 sum = side * left + x * (right - left);
  if (side == 16) return static_cast<i32>((sum + 7) >> 8);
  if (side == 4) return static_cast<i32>((sum + 3) >> 4);
  const int area = side * side;
  return truncateTo<i32>(static_cast<float>(sum + area / 2) * (1 / static_cast<float>(area)));
}

void FillPositionBlock(CellCorners corners, int side, Plane<i32> field);
// Only the first, middle and last column of the first, middle and last row.
void FillPositionCheckPoints(const CellCorners& corners, int side, Plane<i32> field);

// The chroma positions of a luma block: every second one of every second row, halved.
void HalvePositionBlock(PositionField luma, PositionField chroma);
// Only the nine that come from the first, middle and last but one column and row.
void HalvePositionCheckPoints(PositionField luma, PositionField chroma);

// Bilinear samples for all of `block`; positions beyond the plane take its edge. A block of 16-bit
// values from an 8-bit plane is precise: it keeps two bits of fraction.
void WarpSampleBlock8(ConstPlane<u8> plane, PositionField at, Plane<u8> block, int channels);
void WarpSampleBlock8(ConstPlane<u8> plane, PositionField at, Plane<u16> block, int channels);
void WarpSampleBlock16(ConstPlane<u16> plane, PositionField at, Plane<u16> block, int channels);

// The corners of the top left, top right, bottom left and bottom right quadrant.
using QuadrantPositions = std::array<Point<i32>, 4>;

// One quadrant is 8 x 8 pixels of one channel or 4 x 4 of two, and the precise form has one
// channel. Nothing is clamped: the quadrant, one more column and one more row lie in the plane.
void WarpQuadrant8(ConstPlane<u8> plane, Point<i32> at, Plane<u8> quadrant, int channels);
void WarpQuadrant8(ConstPlane<u8> plane, Point<i32> at, Plane<u16> quadrant);
void WarpQuadrants8(ConstPlane<u8> plane, const QuadrantPositions& at, Plane<u8> block,
                    int channels);
void WarpQuadrants8(ConstPlane<u8> plane, const QuadrantPositions& at, Plane<u16> block);
// For a block of any even size.
void WarpQuadrants16(ConstPlane<u16> plane, const QuadrantPositions& at, Plane<u16> block,
                     int channels);

}  // namespace lowlux::gloaming
