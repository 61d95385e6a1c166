#include "core/motion/warp_blocks.h"

#include <array>
#include <cstring>
#include <vector>

#include "base/plane_ops.h"

namespace lowlux {
namespace {

// Interpolating subpixels over 32 columns and 32 rows is exact with 14 fraction bits.
constexpr int kFractionBits = 14;
constexpr int kOnePixel = 1 << kFractionBits;
constexpr int kOneSubpixel = kOnePixel / kWarpSubpixels;
static_assert(kOneSubpixel == kWarpBlockSize * kWarpBlockSize);

// One coordinate of the displacement along a row of a block.
struct Ramp {
  i64 start;
  i64 step;

  i64 at(int column) const { return start + step * column; }
  int pixelsAt(int column) const { return static_cast<int>(at(column) >> kFractionBits); }

  // Only the low bits matter here, so 16-bit lanes may wrap around.
  u16 subpixelsAt(u16 column) const {
    return u16(u16(start) + u16(step) * column) % kOnePixel / kOneSubpixel;
  }

  // The first column after `column` at which the whole pixels differ, or `limit` if that is less.
  int nextChange(int column, int limit) const {
    if (pixelsAt(column) == pixelsAt(limit - 1)) return limit;
    const i64 fraction = at(column) & (kOnePixel - 1);
    const i64 room = step > 0 ? kOnePixel - 1 - fraction : fraction;
    return column + 1 + static_cast<int>(room / std::abs(step));
  }
};

Ramp rampOf(const BlockCorners& corners, int row) {
  const i64 left = corners.topLeft * (kWarpBlockSize - row) + corners.bottomLeft * row;
  const i64 right = corners.topRight * (kWarpBlockSize - row) + corners.bottomRight * row;
  return {left * kWarpBlockSize, right - left};
}

// For each column of a block, the column whose displacement it takes.
using Leaders = std::array<u16, kWarpBlockSize>;

Leaders leadersOf(const Rect& part) {
  const Range grouped{roundUp(part.left, kWarpGroupSize), roundDown(part.right, kWarpGroupSize)};
  Leaders leaders;
  for (int c = 0; c < kWarpBlockSize; ++c) {
    leaders[c] = grouped.begin <= c && c < grouped.end ? c & ~1 : c;
  }
  return leaders;
}

// Columns of one row of a block that are displaced by the same whole pixels. Between frames of a
// burst this is nearly always the entire row.
struct Run {
  Range columns;
  int shiftX;
  int shiftY;
};

// The run that starts at `column`, where every column takes its own displacement.
[[gnu::always_inline]] inline Run runFrom(const Ramp& x, const Ramp& y, int column, int limit) {
  return {{column, std::min(x.nextChange(column, limit), y.nextChange(column, limit))},
          x.pixelsAt(column),
          y.pixelsAt(column)};
}

// Every step fits 16 bits: 255 * 256 + 128 at most.
u8 bilinear(u8 topLeft, u8 topRight, u8 bottomLeft, u8 bottomRight, u16 fx, u16 fy) {
  const u16 left = topLeft * (kWarpSubpixels - fy) + bottomLeft * fy;
  const u16 right = topRight * (kWarpSubpixels - fy) + bottomRight * fy;
  return u16(left * (kWarpSubpixels - fx) + right * fx + 128) >> 8;
}

// Samples the block's entire width, which makes a few whole vectors, and keeps `columns` of it.
void sampleAcrossBlock(const u8* above, const u8* below, u8* out, Ramp x, Ramp y,
                       const Leaders& leaders, Range columns) {
  u8 samples[kWarpBlockSize];
  for (int c = 0; c < kWarpBlockSize; ++c) {
    samples[c] = bilinear(above[c], above[c + 1], below[c], below[c + 1], x.subpixelsAt(leaders[c]),
                          y.subpixelsAt(leaders[c]));
  }
  if (columns.size() == kWarpBlockSize) {
    std::memcpy(out, samples, kWarpBlockSize);  // a known size needs no call
  } else {
    std::copy(samples + columns.begin, samples + columns.end, out + columns.begin);
  }
}

void sampleRun(ConstPlane<u8> src, Plane<u8> dst, const WarpBlock& block, int row, Ramp x, Ramp y,
               const Leaders& leaders, const Run& run) {
  const int srcLeft = block.left + run.shiftX;
  const u8* above = src.row(block.top + row + run.shiftY);
  const u8* below = above + src.pitch;
  u8* out = dst.row(block.top + row) + block.left;
  const int lastOrigin = dst.width - kWarpBlockSize;
  if (0 <= srcLeft && srcLeft < lastOrigin && block.left <= lastOrigin) {
    return sampleAcrossBlock(above + srcLeft, below + srcLeft, out, x, y, leaders, run.columns);
  }
  for (int c = run.columns.begin; c < run.columns.end; ++c) {
    // Magnified more than twice, the second pixel of a pair can be led onto the last column.
    const int left = srcLeft + c;
    const int right = std::min(left + 1, dst.width - 1);
    out[c] = bilinear(above[left], above[right], below[left], below[right],
                      x.subpixelsAt(leaders[c]), y.subpixelsAt(leaders[c]));
  }
}

void sampleRow(ConstPlane<u8> src, Plane<u8> dst, const WarpBlock& block, int row,
               const Leaders& leaders) {
  const Ramp x = rampOf(block.dx, row);
  const Ramp y = rampOf(block.dy, row);
  const int limit = block.part.right;
  for (int column = block.part.left; column < limit;) {
    Run run = runFrom(x, y, column, limit);
    int& end = run.columns.end;
    if (end < limit && leaders[end] < end) ++end;
    sampleRun(src, dst, block, row, x, y, leaders, run);
    column = end;
  }
}

// A pair moves with its first pixel that is written.
void copyPairsOfRow(ConstPlane<u8> src, Plane<u8> dst, const WarpBlock& block, int row) {
  const Ramp x = rampOf(block.dx, row);
  const Ramp y = rampOf(block.dy, row);
  for (int column = block.part.left; column < block.part.right;) {
    const Run run = runFrom(x, y, column, block.part.right);
    const int to = block.left + (column & ~1);
    const int from = to + ((run.shiftX + 1) & ~1);
    column = (run.columns.end + 1) & ~1;
    // An odd width may leave the last pair incomplete.
    const int bytes = std::min({block.left + column - to, dst.width - to, src.width - from});
    const u8* in = src.row((block.top + row + run.shiftY) / 2) + from;
    u8* out = dst.row((block.top + row) / 2) + to;
    if (bytes == kWarpBlockSize) {
      std::memcpy(out, in, kWarpBlockSize);  // a known size needs no call
    } else {
      std::memcpy(out, in, bytes);
    }
  }
}

// Two samples on one axis, and the subpixels from the first to the position between them.
struct Neighbours {
  int first;
  int second;
  int fraction;
};

// Among the samples that lie a multiple of `period`, 1 or 2, away from `own`. At the border the
// nearest of them stands in.
Neighbours neighboursOf(int own, const Ramp& ramp, int column, int period, int count) {
  const int pixels = ramp.pixelsAt(column);
  const int beyond = pixels & (period - 1);
  const int first = own + pixels - beyond;
  const int lowest = own % period;
  const int highest = lowest + roundDown(count - 1 - lowest, period);
  return {std::clamp(first, lowest, highest), std::clamp(first + period, lowest, highest),
          (beyond * kWarpSubpixels + ramp.subpixelsAt(column)) / period};
}

void warpWideSamples(ConstPlane<i16> src, Plane<i16> dst, const WarpBlock& block, int channels,
                     int period) {
  for (int row = block.part.top; row < block.part.bottom; ++row) {
    const Ramp dx = rampOf(block.dx, row);
    const Ramp dy = rampOf(block.dy, row);
    for (int column = block.part.left; column < block.part.right; ++column) {
      const Neighbours x =
          neighboursOf(block.left + column, dx, column, period, dst.width / channels);
      const Neighbours y = neighboursOf(block.top + row, dy, column, period, dst.height);
      for (int c = 0; c < channels; ++c) {
        const auto down = [&](int at) {
          return src.at(at * channels + c, y.first) * (kWarpSubpixels - y.fraction) +
                 src.at(at * channels + c, y.second) * y.fraction;
        };
        dst.at((block.left + column) * channels + c, block.top + row) =
            (down(x.first) * (kWarpSubpixels - x.fraction) + down(x.second) * x.fraction + 128) >>
            8;
      }
    }
  }
}

bool writesRow(const WarpBlock& block, int row) {
  return block.part.top <= row && row < block.part.bottom;
}

}  // namespace

void warpSamples(ConstPlane<u8> src, Plane<u8> dst, std::span<const WarpBlock> blocks) {
  std::vector<Leaders> leaders(blocks.size());
  std::ranges::transform(blocks, leaders.begin(), leadersOf, &WarpBlock::part);
  for (int row = 0; row < kWarpBlockSize; ++row) {
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      if (writesRow(blocks[i], row)) sampleRow(src, dst, blocks[i], row, leaders[i]);
    }
  }
}

void warpChromaPairs(ConstPlane<u8> src, Plane<u8> dst, std::span<const WarpBlock> blocks) {
  for (int row = 1; row < kWarpBlockSize; row += 2) {
    for (const WarpBlock& block : blocks) {
      if (writesRow(block, row)) copyPairsOfRow(src, dst, block, row);
    }
  }
}

void warpMosaic(ConstPlane<i16> src, Plane<i16> dst, std::span<const WarpBlock> blocks) {
  for (const WarpBlock& block : blocks) warpWideSamples(src, dst, block, 1, 2);
}

void warpTriples(ConstPlane<i16> src, Plane<i16> dst, std::span<const WarpBlock> blocks) {
  for (const WarpBlock& block : blocks) warpWideSamples(src, dst, block, 3, 1);
}

}  // namespace lowlux
