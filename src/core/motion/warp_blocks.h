// The pixel work of warpImage. The destination is cut into square blocks; the displacement is known
// at their corners and interpolated bilinearly between them.
#pragma once

#include <span>

#include "base/plane.h"

namespace lowlux {

inline constexpr int kWarpBlockSize = 32;
inline constexpr int kWarpSubpixels = 16;
// Within whole, aligned groups of this many columns, each pair of pixels shares a displacement.
inline constexpr int kWarpGroupSize = 4;

// One coordinate at a block's four corners, in subpixels.
struct BlockCorners {
  i64 topLeft;
  i64 topRight;
  i64 bottomLeft;
  i64 bottomRight;
};

struct WarpBlock {
  int left;
  int top;
  BlockCorners dx;
  BlockCorners dy;
  // What is written, counted from (left, top). Every pixel of it has its source inside the frame.
  Rect part;
};

// Both take blocks that lie side by side, and go through them row by row, as memory does.
void warpSamples(ConstPlane<u8> src, Plane<u8> dst, std::span<const WarpBlock> blocks);
// For the chroma pairs of a 4:2:0 image, which move with the odd rows of its luma.
void warpChromaPairs(ConstPlane<u8> src, Plane<u8> dst, std::span<const WarpBlock> blocks);
// For a 2 x 2 colour mosaic, whose colours are interpolated each among its own samples.
void warpMosaic(ConstPlane<i16> src, Plane<i16> dst, std::span<const WarpBlock> blocks);
// For pixels of three samples.
void warpTriples(ConstPlane<i16> src, Plane<i16> dst, std::span<const WarpBlock> blocks);

}  // namespace lowlux
