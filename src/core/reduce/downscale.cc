/*
 * Shrinks semi-planar 4:2:0 frames to planar 4:4:4 by a whole factor of up to 8, averaging a few
 * samples of each block. The factor picks a kernel, a reader turns positions within the region
 * into clamped frame samples, and each block's means become one output pixel. A second path makes
 * only the luma at factor 8, with the same taps but three samples to a 64-bit word.
 */
#include "core/reduce/downscale.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/parallel.h"
#include "base/plane_ops.h"
#include "kernels/colour.h"

namespace lowlux {
namespace {

constexpr int kMaxFactor = 8;

// Which samples of a block are averaged: `count` of them in each direction, `step` apart.
struct Taps {
  int count;
  int step;
  bool rounds = false;

  // A ninth is a little less than 1 / 9: without rounding, nine equal samples give one less.
  constexpr int mean(int sum) const {
    constexpr int kBits = 20;
    // Nine samples of 200 sum to 1800, and 1800 * 116508 >> 20 is 199; with half of 1 << 20 added
    // first it is 200. The largest sum, 9 * 255, still fits an int here.
    return (sum * ((1 << kBits) / (count * count)) + (rounds << (kBits - 1))) >> kBits;
  }
};

// Both steps count luma positions, and a chroma pair spans two of them: at factor 2 one chroma
// sample stands for the block. In the table (count - 1) * step stays below the factor, so no block
// reads into the next.
struct Kernel {
  Taps luma;
  Taps chroma = luma;
  bool vFirstFromNv12 = false;
};

// By factor, from 1.
constexpr Kernel kKernels[kMaxFactor] = {
    {.luma = {1, 0}},
    {.luma = {2, 1}, .chroma = {1, 0}},
    {.luma = {2, 2}},
    {.luma = {2, 2}},
    {.luma = {3, 2}},
    {.luma = {3, 2}},
    {.luma = {3, 3}, .vFirstFromNv12 = true},
    {.luma = {3, 3, true}, .vFirstFromNv12 = true},
};

// A frame's samples by luma position within a region. Beyond the frame its edge repeats.
class Source {
 public:
  Source(const ImageRecord& frame, const Rect& region)
      : luma_(lumaOf(frame)), chroma_(chromaOf(frame)), format_(frame.u32Format), region_(region) {}

  int luma(int x, int y) const {
    // The clamp is to the frame, not the region: a block that overhangs the region averages in the
    // pixels beyond it.
    return luma_.clampedRow(region_.top + y)[std::min(region_.left + x, luma_.width - 1)];
  }
  int u(int x, int y) const { return pair(x, y)[uOffset(format_)]; }
  int v(int x, int y) const { return pair(x, y)[vOffset(format_)]; }

 private:
  const u8* pair(int x, int y) const {
    // Counted in pairs of two bytes, hence the halved width. A plane without a whole pair would
    // give -1, so downscaleFrame turns away frames under two pixels wide.
    const int index = std::min(region_.left / 2 + x / 2, chroma_.width / 2 - 1);
    return chroma_.clampedRow((region_.top + y) / 2) + 2 * index;
  }

  Plane<const u8> luma_;
  Plane<const u8> chroma_;
  PixelFormat format_;
  Rect region_;
};

Yuv blockColour(const Source& source, int factor, int left, int top) {
  const auto mean = [&](const Taps& taps, int (Source::*sample)(int, int) const) {
    int sum = 0;
    for (int j = 0; j < taps.count; ++j) {
      for (int i = 0; i < taps.count; ++i) {
        sum += (source.*sample)(left + i * taps.step, top + j * taps.step);
      }
    }
    return taps.mean(sum);
  };
  const Kernel& kernel = kKernels[factor - 1];
  return {mean(kernel.luma, &Source::luma), mean(kernel.chroma, &Source::u),
          mean(kernel.chroma, &Source::v)};
}

// At full size, U of the odd columns and V of the even ones are mixed with the pair before.
Yuv withMixedChroma(Yuv colour, const Source& source, int x, int y) {
  // Columns 0 and 1 mix with their own pair and stay unchanged. Column 2 takes half its V from
  // pair 0, column 3 half its U.
  const int before = std::max(x - 2, 0);
  if (x % 2 == 1) {
    colour.u = (colour.u + source.u(before, y)) >> 1;
  } else {
    colour.v = (colour.v + source.v(before, y)) >> 1;
  }
  return colour;
}

// The column count is even either way. A region of 100 x 100 gives 12 x 12 whole blocks at factor
// 8, but 34 x 34 at factor 3, where the last ones overhang.
Size blocksIn(Size region, int factor) {
  if (factor == kMaxFactor) return {region.width / (2 * factor) * 2, region.height / factor};
  return {ceilDiv(region.width, 2 * factor) * 2, ceilDiv(region.height, factor)};
}

void repeatLastButOneRow(ImageRecord image) {
  const int height = image.i32Height;
  if (height < 2) return;
  for (int index = 0; index < 3; ++index) {
    const Plane<u8> plane = planeOf(image, index);
    copyPlane<u8>(plane.rows({height - 2, height - 1}), plane.rows({height - 1, height}));
  }
}

// Samples 0, 3 and 6 of a block's row, where they lie in its word: far enough apart to be summed.
u64 tapsOf(const u8* samples) {
  // In the other byte order the mask would pick samples 1, 4 and 7.
  static_assert(std::endian::native == std::endian::little);
  u64 word;
  std::memcpy(&word, samples, sizeof word);
  return word & 0x00FF'0000'FF00'00FF;
}

}  // namespace

// `luma` must hold eight columns for each one of `small`, since a whole word is read per block,
// and rows down to the seventh of the last block.
void downscaleLumaBy8(ConstPlane<u8> luma, Plane<u8> small) {
  static constexpr Taps kTaps = kKernels[kMaxFactor - 1].luma;
  parallelFor({0, small.height}, partsFor(luma.size()), [=](Range rows) {
    const int width = small.width;
    for (int y = rows.begin; y < rows.end; ++y) {
      const u8* const top = luma.row(8 * y);
      const u8* const middle = luma.row(8 * y + 3);
      const u8* const bottom = luma.row(8 * y + 6);
      u8* const out = small.row(y);
      LOWLUX_INDEPENDENT_ITERATIONS
      for (int x = 0; x < width; ++x) {
        const u64 columns = tapsOf(top + 8 * x) + tapsOf(middle + 8 * x) + tapsOf(bottom + 8 * x);
        // Each field holds at most 3 * 255, far below its 24 bits, so none carries into the next.
        // The shifts bring all three to the bottom, and the cast drops what lies above.
        const auto sum = static_cast<u16>(columns + (columns >> 24) + (columns >> 48));
        out[x] = static_cast<u8>(kTaps.mean(sum));
      }
    }
  });
}

Result downscaleFrame(const ImageRecord& frame, ImageRecord out, Plane<u8> brightness, int factor,
                      std::optional<Rect> region) {
  if (factor < 1) return kInvalidArgument;
  // Nothing is written here although the result is kOk, so success alone doesn't mean that `out`
  // was filled.
  if (factor > kMaxFactor || !isSemiPlanar420(frame.u32Format)) return kOk;
  const Rect area = region.value_or(Rect::of(sizeOf(frame)));
  if (out.u32Format != kI444 || !area.liesIn(sizeOf(frame))) return kInvalidArgument;
  if (frame.i32Width < 2 || frame.i32Height < 2) return kInvalidArgument;

  const Source source(frame, area);
  const bool vFirst = frame.u32Format == kNv12 && kKernels[factor - 1].vFirstFromNv12;
  const Plane<u8> outY = planeOf(out, 0);
  // Only the planes change places; `colour` keeps U and V apart, so the brightness below is
  // unaffected.
  const Plane<u8> outU = planeOf(out, vFirst ? 2 : 1);
  const Plane<u8> outV = planeOf(out, vFirst ? 1 : 2);
  const Size blocks = blocksIn(area.size(), factor);
  // Whichever is smaller ends the loops, and pixels of `out` beyond the last block keep their
  // contents.
  for (int y = 0; y < std::min(blocks.height, outY.height); ++y) {
    for (int x = 0; x < std::min(blocks.width, outY.width); ++x) {
      Yuv colour = blockColour(source, factor, x * factor, y * factor);
      if (factor == 1) colour = withMixedChroma(colour, source, x, y);
      outY.at(x, y) = static_cast<u8>(colour.y);
      outU.at(x, y) = static_cast<u8>(colour.u);
      outV.at(x, y) = static_cast<u8>(colour.v);
      if (factor == kMaxFactor && x < brightness.width && y < brightness.height) {
        brightness.at(x, y) = clampTo<u8>(yuvToRgbQ15(colour.y, colour.u, colour.v).highest());
      }
    }
  }
  // An area 100 high has 12 whole blocks, so the last row of a 13-row `out` is still unwritten and
  // takes row 11.
  if (factor == kMaxFactor && area.height() % factor != 0) repeatLastButOneRow(out);
  return kOk;
}

}  // namespace lowlux
