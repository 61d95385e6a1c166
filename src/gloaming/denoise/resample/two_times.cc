/*
 * Halves planes with a binomial kernel and doubles them by midpoints, for bytes and for words. The
 * Parallel functions split the plane into bands and call the Kernel functions, which can also be
 * called for chosen rows. Reduction counts its bands in destination rows, enlargement in coarse
 * rows, which it translates into fine rows that do not overlap.
 */
#include "gloaming/denoise/resample/two_times.h"

#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/enlarge.h"
#include "kernels/pyramid.h"

namespace lowlux::gloaming {
namespace {

void enlargeWords(ConstPlane<i16> coarse, Plane<i16> fine, Range rows) {
  // The first argument, what the fine row held before, is ignored, so the row need not be
  // initialised.
  const auto limited = [](i16, i16 word) {
    return std::clamp<i16>(word, -128, Depth<u16>::kWhite);
  };
  for (int y = rows.begin; y < rows.end; ++y) {
    const CoarseRows<i16> around = coarseRowsOf<i16>(y, coarse);
    const auto combineWith = [&](const i16* row, auto combine) {
      combineWithMidpoints({row, row}, coarse.width, fine.row(y), fine.row(y), fine.width, combine);
    };
    // Fine rows that draw on the first coarse row take the other branch, which limits that row's
    // words.
    if (around.upper != coarse.data) {
      enlargeByMidpoints(coarse, fine, {y, y + 1});
    } else {
      // The limited upper row is stored first, then averaged in place with the lower one. An upper
      // 1023 becomes 1020, and with a lower 1000 the result is 1010.
      combineWith(around.upper, limited);
      if (around.lower != around.upper) combineWith(around.lower, midpointOf<i16>);
    }
  }
}

}  // namespace

template <typename T>
void Downsample2xKernel(ConstPlane<T> src, Plane<T> dst, Range rows) {
  pyramidReduceRows(src, dst, rows, {.border = Border::kRepeat});
  if constexpr (std::is_same_v<T, u16>) {
    // Limits the band's own rows in place, after the reduction has written them.
    mapSamples(
        dst.rows(rows), [](T mean) { return std::min<T>(mean, Depth<T>::kWhite); }, dst.rows(rows));
  }
}

template <typename T>
void Downsample2xParallel(ConstPlane<T> src, Plane<T> dst) {
  forBands({0, dst.height}, [&](Range rows) { Downsample2xKernel(src, dst, rows); });
}

template <typename T>
void Upsample2xKernel(ConstPlane<T> coarse, Plane<T> fine, Range coarseRows) {
  if (coarseRows.size() <= 0 || coarse.empty()) return;
  // For 4 coarse and 8 fine rows, coarse rows 0 to 2 give fine rows 0 to 3, and coarse rows 2 to 4
  // give 3 to 8, ends excluded. Adjacent ranges thus meet without a gap.
  const Range rows{std::max(2 * coarseRows.begin - 1, 0),
                   coarseRows.end == coarse.height ? fine.height : 2 * coarseRows.end - 1};
  if constexpr (std::is_same_v<T, u8>) {
    enlargeByMidpoints(coarse, fine, rows);
  } else {
    enlargeWords(asSigned(coarse), asSigned(fine), rows);
  }
}

template <typename T>
void Upsample2xParallel(ConstPlane<T> coarse, Plane<T> fine) {
  forBands({0, coarse.height}, [&](Range rows) { Upsample2xKernel(coarse, fine, rows); });
}

// The templates are defined here and only declared in the header, so another sample type needs its
// own instantiation.
template void Downsample2xKernel(ConstPlane<u8>, Plane<u8>, Range);
template void Downsample2xKernel(ConstPlane<u16>, Plane<u16>, Range);
template void Downsample2xParallel(ConstPlane<u8>, Plane<u8>);
template void Downsample2xParallel(ConstPlane<u16>, Plane<u16>);
template void Upsample2xKernel(ConstPlane<u8>, Plane<u8>, Range);
template void Upsample2xKernel(ConstPlane<u16>, Plane<u16>, Range);
template void Upsample2xParallel(ConstPlane<u8>, Plane<u8>);
template void Upsample2xParallel(ConstPlane<u16>, Plane<u16>);

}  // namespace lowlux::gloaming
