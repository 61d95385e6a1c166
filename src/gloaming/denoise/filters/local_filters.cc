/*
 * Runs medians, box means, box sums and a small binomial over a plane, cut into bands of rows.
 * Both medians go through filter3x3, which hands a formula its three rows and three columns. The
 * box filters slide a window down their band, so each band starts sums of its own at its first
 * row. The filters read neighbours of the pixel they write, so work in place needs a copy, which
 * Median3x3Parallel makes itself.
 */
#include "gloaming/denoise/filters/local_filters.h"

#include "gloaming/denoise/bands.h"
#include "kernels/binomial.h"
#include "kernels/median.h"

namespace lowlux::gloaming {
namespace {

constexpr auto kExactMedian = [](auto... rowsAndColumns) {
  return medianOfNine(rowsAndColumns...);
};
// Cheaper than the true median and not equal to it: the columns 0 0 9, 0 0 9 and 5 6 7 have the
// medians 0, 0 and 6, which gives 0, while the median of all nine is 5.
constexpr auto kSeparableMedian = [](auto* a, auto* b, auto* c, int left, int x, int right) {
  const auto mid = [=](int i) { return middleOf(a[i], b[i], c[i]); };
  return middleOf(mid(left), mid(x), mid(right));
};

// dst(x, y) = formula(the three rows around y, the three columns around x).
template <typename T, typename Formula>
void filter3x3(ConstPlane<T> src, Plane<T> dst, Formula formula) {
  forRows({0, src.height}, [&](int y) {
    const T* above = src.clampedRow(y - 1);
    const T* centre = src.row(y);
    const T* below = src.clampedRow(y + 1);
    T* out = dst.row(y);
    const int last = src.width - 1;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 1; x < last; ++x) out[x] = formula(above, centre, below, x - 1, x, x + 1);
    // The two edge columns repeat themselves outwards and are kept apart so that the loop above
    // needs no clamping. In a plane one pixel wide both are column 0, which is then written twice
    // with the same value.
    for (const int x : {0, last}) {
      out[x] = formula(above, centre, below, std::max(x - 1, 0), x, std::min(x + 1, last));
    }
  });
}

template <typename Sum, typename T>
void boxMeanBand(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Window window,
                 Range rows) {
  constexpr bool kBytes = std::is_same_v<T, u8>;
  const FixedPointMean<kBytes ? 22 : 20, kBytes> mean(window);
  // Sums start at the band's first row and move down one row with each `next`, so the rows must be
  // taken in order and none left out.
  WindowSums<T, Sum> sums(memory, src, window, rows.begin);
  for (int y = rows.begin; y < rows.end; ++y) {
    sums.next(dst.row(y), [mean](Sum sum) { return std::min(mean(sum), Depth<T>::kTop); });
  }
}

// Filters one of several interleaved channels as a plane of its own.
void filterChannel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int channel,
                   int channels) {
  const Size size{src.width / channels, src.height};
  OwnedPlane<u8> alone(memory, size);
  OwnedPlane<u8> filtered(memory, size);
  // The whole channel must be extracted before the second loop starts, since binomialRow also
  // reads the rows above and below its own.
  forRows({0, size.height}, [&](int y) {
    for (int x = 0; x < size.width; ++x) alone.at(x, y) = src.at(x * channels + channel, y);
  });
  forRows({0, size.height}, [&](int y) {
    binomialRow<3, 1>(alone, y, filtered.row(y), size.width, kMirroredBorders);
    for (int x = 0; x < size.width; ++x) dst.at(x * channels + channel, y) = filtered.at(x, y);
  });
}

}  // namespace

template <typename T>
void Median3x3Parallel(MemoryManager* memory, Plane<T> src, std::type_identity_t<Plane<T>> dst) {
  if (src.empty()) return;
  // Only the start addresses are compared, so planes that overlap in another way must not be
  // passed. Without a separate `dst`, the rows are read from a clone, because a row's old samples
  // are still needed after it has been overwritten.
  if (dst.data && dst.data != src.data) return filter3x3<T>(src, dst, kExactMedian);
  const OwnedPlane<T> unfiltered = clonePlane(memory, src);
  filter3x3<T>(unfiltered, src, kExactMedian);
}

template <typename T>
Result SeparableMedian3x3Parallel(ConstPlane<T> src, Plane<T> dst) {
  if (src.empty()) return kInvalidArgument;
  filter3x3<T>(src, dst, kSeparableMedian);
  return kOk;
}

template <typename T>
void BoxMeanParallel(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, int radius) {
  if (src.empty()) return;
  const Window window{radius, radius};
  forBands({0, src.height}, [&](Range rows) {
    // Sums of bytes fit 16 bits up to a radius of 7: 15 x 15 x 255 = 57375, whereas 17 x 17 x 255
    // = 73695 does not. Wider samples take the 32-bit sums at any radius.
    if (std::is_same_v<T, u8> && window.hasNarrowSums()) {
      boxMeanBand<u16, T>(memory, src, dst, window, rows);
    } else {
      boxMeanBand<i32, T>(memory, src, dst, window, rows);
    }
  });
}

void BoxSumPlaneParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums, int radius) {
  if (src.empty()) return;
  forBands({0, src.height}, [&](Range rows) {
    // The sums are 16 bits at every radius here, with no wider fallback, so the caller has to keep
    // to the limit.
    WindowSums<u8, u16> windows(memory, src, {radius, radius}, rows.begin);
    for (int y = rows.begin; y < rows.end; ++y) windows.next(sums.row(y));
  });
}

Result Filter3x3Parallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, int channels) {
  // The width is tested in pixels: 8 samples in 3 channels are 2 pixels and are refused. With 10
  // samples there are 3 pixels, and the tenth sample of each row is not written.
  if (!src.data || !dst.data || channels < 1 || src.width / channels < 3 || src.height < 3) {
    return kInvalidArgument;
  }
  if (channels == 1) {
    forBands({0, src.height},
             [&](Range rows) { binomialRows<3, 1>(src, dst, rows, kMirroredBorders); });
  } else {
    for (int c = 0; c < channels; ++c) filterChannel(memory, src, dst, c, channels);
  }
  return kOk;
}

// The templates are defined here and only declared in the header, so another sample type needs its
// own line here to link.
template void Median3x3Parallel<u8>(MemoryManager*, Plane<u8>, Plane<u8>);
template void Median3x3Parallel<u16>(MemoryManager*, Plane<u16>, Plane<u16>);
template Result SeparableMedian3x3Parallel(ConstPlane<u8>, Plane<u8>);
template Result SeparableMedian3x3Parallel(ConstPlane<u16>, Plane<u16>);
template void BoxMeanParallel(MemoryManager*, ConstPlane<u8>, Plane<u8>, int);
template void BoxMeanParallel(MemoryManager*, ConstPlane<u16>, Plane<u16>, int);

}  // namespace lowlux::gloaming
