/*
 * Halves and doubles planes by box, binomial, Gauss or free 3 x 3 weights, with the MultiScale
 * functions choosing among them. The 3 x 3 reductions and the zero-filling enlargements all end in
 * filter3x3, while the bilinear and Gauss enlargements differ only in the shares they hand to
 * enlargeByShares. Word planes are mostly viewed as signed before they reach the shared code,
 * which changes the type but not the memory. Filters read neighbours of the sample they write, so
 * source and destination must be separate planes.
 */
#include "gloaming/denoise/resample/methods.h"

#include <climits>
#include <functional>

#include "base/owned_plane.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/resample/two_times.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/binomial.h"
#include "kernels/block_mean.h"

namespace lowlux::gloaming {
namespace {

// Both sets sum to 16, so a divisor of 16 keeps flat areas unchanged.
constexpr std::array<i16, 9> kBinomialWeights{1, 2, 1, 2, 4, 2, 1, 2, 1};
constexpr std::array<i16, 9> kPeakedWeights{1, 1, 1, 1, 8, 1, 1, 1, 1};
// As a limit this never takes effect, which leaves the narrowing cast in filter3x3 to wrap large
// results.
constexpr int kNoTop = INT_MAX;

// The first and the last index stand for their neighbours.
int innerIndex(int index, int count) { return count < 3 ? index : std::clamp(index, 1, count - 2); }

// With fewer than two columns or rows, half the source would be nothing, and the Gauss reductions
// would have no last column or row to repeat.
template <typename T>
bool canHalve(ConstPlane<T> src, Plane<T> dst) {
  return src.data && dst.data && src.width >= 2 && src.height >= 2;
}

template <int kStep, typename In, typename Out>
void filter3x3(Plane<const In> src, Plane<Out> dst, Filter3x3Weights filter, int top) {
  const auto filtered = [&](int x, int y) {
    // A product of two 16-bit values can reach 2^30, so nine of them need more than 32 bits.
    i64 sum = 0;
    for (int i = 0; i < 9; ++i) {
      const int column = insideIndex(x - 1 + i % 3, src.width, Border::kRepeat);
      sum += filter.weights[i] * src.clampedRow(y - 1 + i / 3)[column];
    }
    // Adding half the divisor rounds positive sums to nearest: 40 over 16 gives 48 / 16 = 3.
    const i64 mean =
        filter.divisor == 0 ? sum / 256 : (sum + (filter.divisor >> 1)) / filter.divisor;
    return static_cast<Out>(std::min<i64>(mean, top));
  };
  forRows({0, dst.height}, [&](int y) {
    for (int x = 0; x < dst.width; ++x) {
      // The redirection happens in destination indices, before scaling. With kStep 2 and a width
      // of 5, column 0 is filtered around source column 2, just like column 1, and column 4 around
      // source column 6, like column 3.
      dst.at(x, y) = filtered(kStep * innerIndex(x, dst.width), kStep * innerIndex(y, dst.height));
    }
  });
}

// What a fine sample takes from a coarse one and its two neighbours, in eighths.
struct Shares {
  int centre;
  // The three add up to 8, so applying shares down and then across scales a sample by 64.
  int before, on, after;

  // Both neighbours are fetched even when their share is 0, so `at` must accept one index beyond
  // either end.
  template <typename SampleAt>
  int of(SampleAt at) const {
    return before * at(centre - 1) + on * at(centre) + after * at(centre + 1);
  }
};

// Index 3 takes 6 parts of coarse sample 1 and 2 of sample 2; index 4 takes 2 of sample 1 and 6 of
// sample 2.
Shares bilinearShares(int index, int count) {
  index = innerIndex(index, count);
  return index % 2 == 0 ? Shares{index / 2, 2, 6, 0} : Shares{index / 2, 0, 6, 2};
}

// Even and odd indices use the even and odd taps of [1 4 6 4 1]. With a count of 5, index 4 is
// treated as 3; the inner max keeps a count of 1 at index 0.
Shares gaussShares(int index, int count) {
  index = std::min(index, std::max(roundDown(count, 2) - 1, 0));
  return index % 2 == 0 ? Shares{index / 2, 1, 6, 1} : Shares{index / 2, 0, 4, 4};
}

template <Shares (*sharesOf)(int index, int count)>
void enlargeByShares(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine) {
  // `fine` may be more than twice as wide as `coarse`. For widths 9 and 3 the margin is 3, which
  // covers columns 3 to 5, where the shares reach as far as column 4.
  const int margin = std::max(fine.width / 2 - coarse.width, 0) + 2;
  forBands({0, fine.height}, [&](Range rows) {
    // Each band has a buffer of its own, so bands share no scratch memory. The extra leading
    // element makes columns[-1] valid.
    Buffer<u16> buffer(memory, 1 + coarse.width + margin);
    u16* const columns = buffer.data() + 1;
    for (int y = rows.begin; y < rows.end; ++y) {
      const Shares down = sharesOf(y, fine.height);
      for (int x = 0; x < coarse.width; ++x) {
        // Kept unrounded in eighths, at most 8 * 255 = 2040, so that rounding happens once, after
        // the pass across.
        columns[x] = static_cast<u16>(down.of([&](int row) { return coarse.clampedRow(row)[x]; }));
      }
      // Has to follow the pass down and precede the pass across, which reads columns -1 and beyond
      // the coarse width.
      extendRow(columns, coarse.width, 1, margin, Border::kRepeat);
      for (int x = 0; x < fine.width; ++x) {
        const int sum = sharesOf(x, fine.width).of([&](int column) { return columns[column]; });
        fine.at(x, y) = static_cast<u8>((sum + 32) >> 6);
      }
    }
  });
}

template <typename In, typename Out, typename Convert>
void enlargeWithZeros(MemoryManager* memory, Plane<const In> coarse, Plane<Out> fine,
                      Filter3x3Weights filter, Range rows, Convert convert) {
  OwnedPlane<Out> sparse(memory, fine.size(), 0);
  // Odd starts move up to the next even row: rows 3 to 8 fill fine rows 4 and 6 from coarse rows 2
  // and 3.
  for (int y = roundUp(std::max(rows.begin, 0), 2); y < std::min(rows.end, fine.height); y += 2) {
    const In* row = coarse.clampedRow(y / 2);
    for (int x = 0; x < fine.width; x += 2) {
      sparse.at(x, y) = convert(row[std::min(x / 2, coarse.width - 1)]);
    }
  }
  // The filter covers the whole plane, so rows of `fine` outside `rows` are overwritten as well.
  filter3x3<1>(ConstPlane<Out>(sparse), fine, filter, kNoTop);
}

}  // namespace

Result MultiScaleDownPass(ConstPlane<u8> src, Plane<u8> dst, ResampleMethod method) {
  if (method == ResampleMethod::kBox) Downsample2xBox8(src, dst);
  if (method == ResampleMethod::kBinomial) Downsample2xParallel8(src, dst);
  // Only this branch checks its planes; the others report kOk whatever they were given.
  if (method == ResampleMethod::kGauss) return Downsample2xGauss8(src, dst);
  if (method == ResampleMethod::kFilter) Filter3x3Down8(src, dst, {kBinomialWeights, 16});
  return kOk;
}

Result MultiScaleDownPass10(ConstPlane<u16> src, Plane<u16> dst, ResampleMethod method) {
  if (method == ResampleMethod::kBox) Downsample2xBox10(src, dst);
  if (method == ResampleMethod::kBinomial) Downsample2xParallel10(src, dst);
  if (method == ResampleMethod::kGauss) return Downsample2xGauss10(src, dst);
  if (method == ResampleMethod::kFilter) Filter3x3Down10(src, dst, {kPeakedWeights, 16});
  return kOk;
}

void MultiScaleUpPass(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine,
                      ResampleMethod method) {
  switch (method) {
    case ResampleMethod::kBox:
      return Upsample2xBilinear8(memory, coarse, fine);
    case ResampleMethod::kBinomial:
      return Upsample2xParallel(coarse, fine);
    case ResampleMethod::kGauss:
      return Upsample2xGauss8(memory, coarse, fine);
    case ResampleMethod::kFilter:
      // One sample in four is filled, so the weights that meet coarse samples sum to 4, not 16: 4
      // on a coarse sample, 2 + 2 between two, and 1 + 1 + 1 + 1 between four.
      return Upsample2xZeroFill8(memory, coarse, fine, {kBinomialWeights, 4}, {0, fine.height});
  }
}

void Downsample2xBox8(ConstPlane<u8> src, Plane<u8> dst) {
  forBands({0, dst.height}, [&](Range rows) { blockMeanRows<2>(src, dst, rows); });
}

void Downsample2xBox10(ConstPlane<u16> src, Plane<u16> dst) {
  forBands({0, dst.height},
           [&](Range rows) { blockMeanRows<2>(asSigned(src), asSigned(dst), rows); });
}

Result Downsample2xGauss8(ConstPlane<u8> src, Plane<u8> dst) {
  if (!canHalve(src, dst)) return kInvalidArgument;
  const int width = std::min(src.width / 2, dst.width);
  forRows({0, dst.height}, [&](int y) {
    binomialRow<5, 2>(src, y, dst.row(y), width, kRepeatedBorders);
    extendRow(dst.row(y), width, 0, dst.width - width, Border::kRepeat);
  });
  return kOk;
}

Result Downsample2xGauss10(ConstPlane<u16> src, Plane<u16> dst) {
  if (!canHalve(src, dst)) return kInvalidArgument;
  const ConstPlane<i16> words = asSigned(src);
  const Size made{std::min(src.width / 2, dst.width), std::min(src.height / 2, dst.height)};
  // The edge sample itself is repeated in the fold: -1 and -2 become 0 and 1, and with a count of
  // 8, indices 8 and 9 become 7 and 6.
  const auto folded = [](int index, int count) {
    return index < 0 ? -1 - index : std::min(index, 2 * count - 1 - index);
  };
  forRows({0, dst.height}, [&](int row) {
    // Rows past the made height compute the last row again instead of copying it, so no row waits
    // for another.
    const int y = std::min(row, made.height - 1);
    // The last row takes the two rows below its centre from two rows higher up.
    const auto rowOfTap = [&](int k) {
      // With 8 source rows and y = 3, the taps read rows 4, 5, 6, 5 and 6.
      return folded(2 * y - 2 + (y == made.height - 1 && k > 2 ? k - 2 : k), src.height);
    };
    const auto columnMean = [&](int x) {
      return binomialSum<5, i32>([&](int k) { return words.at(x, rowOfTap(k)); }) >> 4;
    };
    for (int x = 0; x < made.width; ++x) {
      const auto tap = [&](int k) { return columnMean(folded(2 * x - 2 + k, src.width)); };
      dst.at(x, row) = static_cast<u16>(binomialSum<5, i32>(tap) >> 4);
    }
    extendRow(dst.row(row), made.width, 0, dst.width - made.width, Border::kRepeat);
  });
  return kOk;
}

void Filter3x3Down8(ConstPlane<u8> src, Plane<u8> dst, Filter3x3Weights filter) {
  filter3x3<2>(src, dst, filter, Depth<u8>::kTop);
}

void Filter3x3Down10(ConstPlane<u16> src, Plane<u16> dst, Filter3x3Weights filter) {
  filter3x3<2>(asSigned(src), dst, filter, Depth<u16>::kTop);
}

// Bytes are not scaled up on the way, so the divisor has to do it: weights summing to 16 over a
// divisor of 4 take 255 to 1020.
void Filter3x3DownRows8To10(ConstPlane<u8> src, Plane<u16> dst, Filter3x3Weights filter) {
  filter3x3<2>(src, dst, filter, Depth<u16>::kTop);
}

void Filter3x3Same8(ConstPlane<u8> src, Plane<u8> dst, Filter3x3Weights filter) {
  filter3x3<1>(src, dst, filter, kNoTop);
}

void Filter3x3Same10(ConstPlane<u16> src, Plane<u16> dst, Filter3x3Weights filter) {
  filter3x3<1>(asSigned(src), dst, filter, kNoTop);
}

void Upsample2xBilinear8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine) {
  enlargeByShares<bilinearShares>(memory, coarse, fine);
}

void Upsample2xGauss8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine) {
  enlargeByShares<gaussShares>(memory, coarse, fine);
}

void Upsample2xZeroFill8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine,
                         Filter3x3Weights filter, Range rows) {
  enlargeWithZeros(memory, coarse, fine, filter, rows, std::identity());
}

void Upsample2xZeroFill10To8(MemoryManager* memory, ConstPlane<u16> coarse, Plane<u8> fine,
                             Filter3x3Weights filter, Range rows) {
  // Words become bytes before the filter runs, so it works on values already rounded to 8 bits.
  enlargeWithZeros(memory, asSigned(coarse), fine, filter, rows, kWordInByte);
}

void Upsample2xZeroFill10(MemoryManager* memory, ConstPlane<u16> coarse, Plane<u16> fine,
                          Filter3x3Weights filter, Range rows) {
  enlargeWithZeros(memory, asSigned(coarse), asSigned(fine), filter, rows, std::identity());
}

}  // namespace lowlux::gloaming
