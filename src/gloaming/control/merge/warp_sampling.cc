/*
 * Reads a block of pixels from a frame at Q8 positions, mixing neighbouring samples. In the
 * general path a PositionField is filled by FillPositionBlock, halved for chroma by
 * HalvePositionBlock and handed to a WarpSampleBlock function, where sampleEach clamps and mixes.
 * The quadrant path needs no field, as one corner fixes the positions of a whole quadrant. Its
 * 8-bit forms go through sampleShiftedSquare without clamping, the 16-bit one through sampleEach
 * with it.
 */
#include "gloaming/control/merge/warp_sampling.h"

#include "gloaming/control/bilinear_q8.h"

namespace lowlux::gloaming {
namespace {

using ToByte = RoundMix<16, 255>;
using ToPreciseByte = RoundMix<14, 1023>;
using ToTenBits = RoundMix<16, 1023>;

// Index and position are both halved, as chroma pixel (4, 0) belongs to luma pixel (8, 0): a luma
// position of 515 becomes (515 + 1) >> 1 = 258.
void halvePoint(PositionField luma, PositionField chroma, int x, int y) {
  chroma.x.at(x / 2, y / 2) = halvedPosition(luma.x.at(x, y));
  chroma.y.at(x / 2, y / 2) = halvedPosition(luma.y.at(x, y));
}

template <typename T, typename Out, typename PositionAt, typename Finish>
void sampleEach(Plane<const T> plane, PositionAt positionAt, Plane<Out> block, int channels,
                Finish finish) {
  // Widths count samples but positions count pixels, so a two-channel plane 960 samples wide is
  // clamped to 480 pixels.
  const int planePixels = plane.width / channels;
  const int blockPixels = block.width / channels;
  for (int y = 0; y < block.height; ++y) {
    for (int x = 0; x < blockPixels; ++x) {
      const Point<i32> position = positionAt(x, y);
      const AxisPosition column = clampedPosition(position.x, planePixels);
      const AxisPosition row = clampedPosition(position.y, plane.height);
      for (int c = 0; c < channels; ++c) {
        block.at(x * channels + c, y) =
            static_cast<Out>(finish(bilinearMix(plane, column, row, channels, c)));
      }
    }
  }
}

auto positionsIn(PositionField field) {
  return [field](int x, int y) { return Point<i32>{field.x.at(x, y), field.y.at(x, y)}; };
}

template <typename T>
Plane<T> quadrantOf(Plane<T> block, int index) {
  // The width halves in samples: a two-channel block of 16 x 8 samples gives quadrants of 4 x 4
  // pixels, and index 3 starts at sample (8, 4).
  const Size size{block.width / 2, block.height / 2};
  return block.crop(Rect::at({index % 2 * size.width, index / 2 * size.height}, size));
}

}  // namespace

// With side 16, left corners at 0 and right corners at 4096, pixel 8 of a row gets (8 * 65536 + 7)
// >> 8 = 2048, which is 8 pixels in Q8.
void FillPositionBlock(CellCorners corners, int side, Plane<i32> field) {
  // Copies, like the corners: a compiler would reread the originals after every store, which could
  // have changed them.
  const auto [width, height] = field.size();
  for (int y = 0; y < height; ++y) {
    i32* row = field.row(y);
    for (int x = 0; x < width; ++x) row[x] = positionInCell(corners, x, y, side);
  }
}

void FillPositionCheckPoints(const CellCorners& corners, int side, Plane<i32> field) {
  for (const int y : {0, field.height / 2, field.height - 1}) {
    for (const int x : {0, field.width / 2, field.width - 1}) {
      field.at(x, y) = positionInCell(corners, x, y, side);
    }
  }
}

void HalvePositionBlock(PositionField luma, PositionField chroma) {
  for (int y = 0; y < luma.x.height; y += 2) {
    for (int x = 0; x < luma.x.width; x += 2) halvePoint(luma, chroma, x, y);
  }
}

// For a side of 16 this reads luma at 0, 8 and 14, while FillPositionCheckPoints writes 0, 8 and
// 15. The luma field must therefore be filled at 14 as well, as FillPositionBlock does.
void HalvePositionCheckPoints(PositionField luma, PositionField chroma) {
  const auto [width, height] = luma.x.size();
  for (const int y : {0, height / 2, height - 2}) {
    for (const int x : {0, width / 2, width - 2}) halvePoint(luma, chroma, x, y);
  }
}

void WarpSampleBlock8(ConstPlane<u8> plane, PositionField at, Plane<u8> block, int channels) {
  sampleEach(plane, positionsIn(at), block, channels, ToByte());
}

// Keeping two bits of fraction scales the result by 4, so a flat area of 255 comes out as 1020.
void WarpSampleBlock8(ConstPlane<u8> plane, PositionField at, Plane<u16> block, int channels) {
  sampleEach(plane, positionsIn(at), block, channels, ToPreciseByte());
}

void WarpSampleBlock16(ConstPlane<u16> plane, PositionField at, Plane<u16> block, int channels) {
  sampleEach(plane, positionsIn(at), block, channels, ToTenBits());
}

// Just the address and pitch of `quadrant` are passed on, so its size goes unchecked. A channel
// count other than 1 is taken as two.
void WarpQuadrant8(ConstPlane<u8> plane, Point<i32> at, Plane<u8> quadrant, int channels) {
  if (channels == 1) {
    sampleShiftedSquare<8, 1>(plane, at, quadrant.data, quadrant.pitch, ToByte());
  } else {
    sampleShiftedSquare<4, 2>(plane, at, quadrant.data, quadrant.pitch, ToByte());
  }
}

void WarpQuadrant8(ConstPlane<u8> plane, Point<i32> at, Plane<u16> quadrant) {
  sampleShiftedSquare<8, 1>(plane, at, quadrant.data, quadrant.pitch, ToPreciseByte());
}

void WarpQuadrants8(ConstPlane<u8> plane, const QuadrantPositions& at, Plane<u8> block,
                    int channels) {
  for (int i = 0; i < 4; ++i) WarpQuadrant8(plane, at[i], quadrantOf(block, i), channels);
}

void WarpQuadrants8(ConstPlane<u8> plane, const QuadrantPositions& at, Plane<u16> block) {
  for (int i = 0; i < 4; ++i) WarpQuadrant8(plane, at[i], quadrantOf(block, i));
}

void WarpQuadrants16(ConstPlane<u16> plane, const QuadrantPositions& at, Plane<u16> block,
                     int channels) {
  for (int i = 0; i < 4; ++i) {
    const auto shifted = [corner = at[i]](int x, int y) {
      return corner + Point<i32>{x, y} * kQ8One;
    };
    sampleEach(plane, shifted, quadrantOf(block, i), channels, ToTenBits());
  }
}

}  // namespace lowlux::gloaming
