/*
 * Computes range-weighted means, either for runs of 4 x 4 blocks or sample by sample. starRows and
 * insetRows send their middle columns through starBlocks, which finds one weight for each block
 * and direction in the RangeTable and then averages row by row with them. Columns that do not fill
 * a pair of blocks go through singleSamples, as do the rows of singleRow and closingRows. Both
 * ways divide by multiplying with a 20-bit reciprocal. They read src_ and write dst_, which must
 * not overlap, because later samples still need their neighbours unfiltered.
 */
#include "gloaming/denoise/filters/range_kernels.h"

#include <cmath>
#include <utility>

#include "base/plane_ops.h"
#include "gloaming/denoise/sample_depth.h"

namespace lowlux::gloaming {
namespace {

constexpr int kCentreWeight = 256;
// Four rows of this make 196, which fits the u8 column sums of weighDirection, and a whole block
// makes 784, below RangeTable::kSize.
constexpr u8 kLargestDifference = 49;

// Blocks that are filtered side by side, so that the loops over their columns vectorise.
constexpr int kRunBlocks = 64;
constexpr int kRunColumns = kBlockSide * kRunBlocks;

// Half of a star's directions; the other half are their opposites.
template <int kDistance>
constexpr auto kHalfStar = [] {
  // weighRun and averageRow index these steps alike: entry d belongs to forward[d], and its
  // opposite to backward[d].
  std::array<Point<int>, 4 * kDistance> steps;
  int count = 0;
  for (int k = 1; k <= kDistance; ++k) {
    for (const Point<int> step : {Point{1, 0}, {1, 1}, {0, 1}, {-1, 1}}) steps[count++] = step * k;
  }
  return steps;
}();

// A total is at least 256, the centre's weight, so the result is at most 4096 and fits the u16 in
// RunWeights.
constexpr u32 reciprocalOf(u32 totalWeight) { return (1 << 20) / totalWeight; }
// Adds half of 2^20 to round to nearest. A total of 1272 has the reciprocal 824; with a sum of
// 254400 this comes to 200.4 before the shift and 200 after it.
constexpr int normalised(u32 sum, u32 reciprocal) {
  return static_cast<i32>(sum * reciprocal + (1 << 19)) >> 20;
}

// The weights of a run of blocks, each block's repeated for its four columns.
template <int kDistance>
struct RunWeights {
  using Row = std::array<u16, kRunColumns>;
  std::array<Row, 4 * kDistance> forward;
  std::array<Row, 4 * kDistance> backward;
  std::array<u16, kRunColumns> reciprocal;
};

// For each block of `run`, the weight of the direction that lies `offset` samples on.
template <typename T>
void weighDirection(const RangeTable& table, ConstPlane<T> run, std::ptrdiff_t offset,
                    const u16* factors, u16* weights, u16* totals) {
  const auto level = [](T sample) { return static_cast<u8>(sample >> Depth<T>::kExtraBits); };
  u8 columns[kRunColumns];
  for (int x = 0; x < run.width; ++x) {
    u8 sum = 0;
    for (int y = 0; y < kBlockSide; ++y) {
      const T* sample = run.row(y) + x;
      const u8 difference = absoluteDifference(level(sample[0]), level(sample[offset]));
      sum += difference < kLargestDifference ? difference : kLargestDifference;
    }
    columns[x] = sum;
  }

  const int blocks = run.width / kBlockSide;
  u16 indices[kRunBlocks];
  for (int b = 0; b < blocks; ++b) {
    const u8* block = columns + kBlockSide * b;
    const u16 distance = block[0] + block[1] + block[2] + block[3];
    // At strength 50, a block that differs by 10 in every sample has the distance 160. The neutral
    // factor 64 keeps the index at 160, for a weight of 94 >> 1 = 47; the factor 1024 of byte 0
    // drives it to 799, for a weight of 0. The largest value before the clamp, 784 x 1024 >> 6 =
    // 12544, fits i16. The lower limit of 1 keeps the entry 256 out of reach, so a neighbour
    // weighs at most 127 here.
    indices[b] = std::clamp<i16>(distance * factors[b] >> 6, 1, RangeTable::kSize - 1);
  }
  for (int b = 0; b < blocks; ++b) {
    const u16 weight = static_cast<u16>(table.weight(indices[b]));
    std::fill_n(weights + kBlockSide * b, kBlockSide, weight);
    totals[b] += weight;
  }
}

template <int kDistance, typename T>
void weighRun(const RangeTable& table, ConstPlane<T> run, const u16* factors,
              RunWeights<kDistance>& weights) {
  u16 totals[kRunBlocks];
  // With the 24 directions of distance 3 at 127 each, a total reaches 3304 at most.
  std::ranges::fill(totals, kCentreWeight);
  for (int d = 0; d < 4 * kDistance; ++d) {
    const auto [dx, dy] = kHalfStar<kDistance>[d];
    const std::ptrdiff_t offset = std::ptrdiff_t{dy} * run.pitch + dx;
    weighDirection<T>(table, run, offset, factors, weights.forward[d].data(), totals);
    weighDirection<T>(table, run, -offset, factors, weights.backward[d].data(), totals);
  }
  for (int b = 0; b < run.width / kBlockSide; ++b) {
    std::fill_n(&weights.reciprocal[kBlockSide * b], kBlockSide,
                static_cast<u16>(reciprocalOf(totals[b])));
  }
}

template <int kDistance, typename T>
void averageRow(const T* row, std::ptrdiff_t pitch, const RunWeights<kDistance>& weights, T* out,
                int width) {
  // Two opposite bytes with their weights fit 16 bits, where vectors hold twice as many.
  using PairSum = std::conditional_t<std::is_same_v<T, u8>, u16, u32>;
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < width; ++x) {
    u32 sum = kCentreWeight * row[x];
#pragma GCC unroll 12
    for (int d = 0; d < 4 * kDistance; ++d) {
      const std::ptrdiff_t offset = kHalfStar<kDistance>[d].y * pitch + kHalfStar<kDistance>[d].x;
      // For bytes a pair is at most 2 x 127 x 255 = 64770, so the cast to u16 loses nothing.
      sum += static_cast<PairSum>(weights.forward[d][x] * row[x + offset] +
                                  weights.backward[d][x] * row[x - offset]);
    }
    const int mean = normalised(sum, weights.reciprocal[x]);
    out[x] = static_cast<T>(std::is_same_v<T, u8> ? mean : std::min(mean, Depth<T>::kWhite));
  }
}

}  // namespace

RangeTable::RangeTable(float strength) {
  // A strength from 0 to just below 1/512 gives a spread of 0 and exponents of minus infinity, so
  // that every entry but the first is 0.
  const float spread = std::trunc(512 * strength);
  entries_[0] = kCentreWeight;
  for (int i = 1; i < kSize; ++i) {
    const float exponent = -static_cast<float>(i * i) / spread;
    entries_[i] = truncateTo<u8>(static_cast<float>(std::exp(double{exponent})) * 255.0 + 0.5);
  }
}

BlockMask BlockMask::at(int y, ConstPlane<u8> mask, Spares spares) {
  if (mask.empty()) return {};
  // Rows of blocks that start at 4k + 1 or 4k + 2 still get mask row k from this division.
  return {{mask.clampedRow(y / kBlockSide), static_cast<std::size_t>(mask.width)}, spares};
}

int BlockMask::byteOf(int block) const {
  return bytes.empty() ? kNeutralWeight : bytes[std::min<std::size_t>(block, bytes.size() - 1)];
}

bool BlockMask::isSpared(int block) const {
  // block ^ 1 pairs 0 with 1 and 2 with 3. In a mask 5 bytes wide, block 4 has the partner 5,
  // which reads the last byte again.
  return byteOf(block) == 0 && (spares == Spares::kEveryZero || byteOf(block ^ 1) == 0);
}

template <typename T>
void RangeKernels<T>::singleSamples(const Rect& samples, const Rect& neighbours) const {
  // One level in every sample moves a neutral block's index by 16, but a single sample's by 9. The
  // largest index is 9 x 49 = 441.
  constexpr int kIndexPerLevel = 9;
  const auto meanAt = [&](int x, int y) {
    const int centre = src_.at(x, y);
    const Rect window = squareAround({x, y}, 1).intersected(neighbours);
    u32 total = kCentreWeight;
    u32 sum = kCentreWeight * centre;
    for (int j = window.top; j < window.bottom; ++j) {
      for (int i = window.left; i < window.right; ++i) {
        if (i == x && j == y) continue;
        // Subtracts first and then drops the extra bits, while weighDirection drops them first:
        // the 10-bit samples 403 and 404 are 0 levels apart here and 1 there.
        const int levels = std::abs(src_.at(i, j) - centre) >> Depth<T>::kExtraBits;
        const int weight =
            table_.weight(kIndexPerLevel * std::min<int>(levels, kLargestDifference));
        total += weight;
        sum += weight * src_.at(i, j);
      }
    }
    return static_cast<T>(normalised(sum, reciprocalOf(total)));
  };
  for (int y = samples.top; y < samples.bottom; ++y) {
    for (int x = samples.left; x < samples.right; ++x) dst_.at(x, y) = meanAt(x, y);
  }
}

template <typename T>
template <int kDistance>
void RangeKernels<T>::starBlocks(Point<int> corner, int blocks, BlockMask mask) const {
  const auto blocksAt = [corner](int first, int count) {
    return Rect::at(corner + Point{kBlockSide * first, 0}, {kBlockSide * count, kBlockSide});
  };
  for (int first = 0; first < blocks; first += kRunBlocks) {
    const int count = std::min(kRunBlocks, blocks - first);
    // The crop keeps the pitch of the whole plane, so the star's offsets reach neighbours outside
    // the run.
    const ConstPlane<T> run = src_.crop(blocksAt(first, count));
    const Plane<T> out = dst_.crop(blocksAt(first, count));

    u16 factors[kRunBlocks];
    // Mask bytes count from `corner`: in insetRows, byte 0 belongs to the block that starts at
    // column 1.
    for (int b = 0; b < count; ++b) factors[b] = blockFactor(mask.byteOf(first + b));
    RunWeights<kDistance> weights;
    weighRun<kDistance, T>(table_, run, factors, weights);
    for (int y = 0; y < kBlockSide; ++y) {
      averageRow(run.row(y), run.pitch, weights, out.row(y), run.width);
    }
  }
  // Must follow the averages, which are written for spared blocks too; this puts the source back
  // over them.
  for (int b = 0; b < blocks; ++b) {
    if (mask.isSpared(b)) copyPlane(src_.crop(blocksAt(b, 1)), dst_.crop(blocksAt(b, 1)));
  }
}

template <typename T>
template <int kDistance>
void RangeKernels<T>::starRows(int y, BlockMask mask) const {
  // A width of 1925 has 1920 columns in blocks, and the last 5 are done singly.
  const int covered = roundDown(src_.width, 2 * kBlockSide);
  starBlocks<kDistance>({0, y}, covered / kBlockSide, mask);
  // These neighbours may lie one sample outside the plane, so its border must be readable.
  singleSamples({covered, y, src_.width, y + kBlockSide},
                {-1, -1, src_.width + 1, src_.height + 1});
}

template <typename T>
template <int kDistance>
void RangeKernels<T>::insetRows(int y, BlockMask mask) const {
  constexpr int kNarrowestWithBlocks = 14;
  // Leaves 5 to 12 columns on the right once there is a pair, so the star never reaches past the
  // right edge. A width of 14 has one pair in columns 1 to 8, a width of 22 has two up to column
  // 16, and below 14 all columns are done singly.
  const int pairs = ceilDiv(std::max(src_.width - kNarrowestWithBlocks + 1, 0), 2 * kBlockSide);
  const Rect plane = Rect::of(src_.size());
  singleSamples({0, y, 1, y + kBlockSide}, plane);
  starBlocks<kDistance>({1, y}, 2 * pairs, mask);
  singleSamples({1 + 2 * kBlockSide * pairs, y, src_.width, y + kBlockSide}, plane);
}

template <typename T>
void RangeKernels<T>::singleRow(int y, Range neighbourRows) const {
  // Only the end is held to the plane; neighbourRows.begin must not be negative.
  singleSamples({0, y, src_.width, y + 1},
                {0, neighbourRows.begin, src_.width, std::min(neighbourRows.end, src_.height)});
}

template <typename T>
void RangeKernels<T>::closingRows(int y) const {
  singleSamples({0, y, src_.width, src_.height}, Rect::of(src_.size()));
}

template class RangeKernels<u8>;
template class RangeKernels<u16>;
// Instantiating the class does not instantiate its member templates, so each distance used from
// another source file needs a line here, or linking fails.
template void RangeKernels<u8>::starRows<1>(int, BlockMask) const;
template void RangeKernels<u8>::starRows<2>(int, BlockMask) const;
template void RangeKernels<u8>::starRows<3>(int, BlockMask) const;
template void RangeKernels<u8>::insetRows<1>(int, BlockMask) const;
template void RangeKernels<u8>::insetRows<2>(int, BlockMask) const;
template void RangeKernels<u16>::insetRows<1>(int, BlockMask) const;

}  // namespace lowlux::gloaming
