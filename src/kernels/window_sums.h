// Sums over a sliding window, with the plane's edge samples repeated outward.
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

#include "base/log.h"
#include "kernels/filter_bands.h"
#include "kernels/row_windows.h"

namespace lowlux {

// Reaches that many samples to either side of its centre.
struct Window {
  int xRadius = 0;
  int yRadius = 0;

  constexpr Size size() const { return {2 * xRadius + 1, 2 * yRadius + 1}; }
  // Whether a sum of 8-bit samples fits 16 bits: squares up to radius 7.
  constexpr bool hasNarrowSums() const { return size().area() * 255 <= 0xFFFF; }
};

// Whether the window is smaller than the plane in both directions; logs when it is not.
inline bool checkWindow(Window window, Size plane) {
  const i64 xsize = 2 * i64{window.xRadius} + 1;
  const i64 ysize = 2 * i64{window.yRadius} + 1;
  const auto [cols, rows] = plane;
  return WK_Assert((xsize >= 1) && (xsize < cols) && (ysize >= 1) && (ysize < rows));
}

// Yields the window sums of row after row, from `firstRow` down, and keeps only as many rows as the
// window is high. The window may be larger than the plane. `Sum` is u16, i32 or float; integer sums
// that do not fit it wrap. The last bits of float sums depend on `firstRow`.
//
//   WindowSums<u8, u16> sums(memory, luma, {2, 2}, band.begin);
//   for (int y = band.begin; y < band.end; ++y) sums.next(means, BoxMean<u8>({2, 2}));
template <typename Sample, typename Sum>
class WindowSums {
 public:
  // Asked once for each row that is needed, from the top down; the row is used up at once.
  using RowSource = std::function<const Sample*(int y)>;

  WindowSums(MemoryManager* memory, Size size, RowSource source, Window window, int firstRow = 0)
      : size_(size),
        source_(std::move(source)),
        rowWindows_(memory, size.width, window.xRadius),
        ring_(memory, {roundUp(size.width, kCellsPerLine), window.size().height}),
        partial_(memory, {size.width, 1}, 0),
        topRow_(firstRow - window.yRadius) {
    for (int i = 0; i < ring_.height - 1; ++i) {
      mapRow(partial_.data, size.width, std::plus<Cell>(), partial_.data, takeRow());
    }
  }

  WindowSums(MemoryManager* memory, ConstPlane<Sample> plane, Window window, int firstRow = 0)
      : WindowSums(
            memory, plane.size(), [plane](int y) { return plane.row(y); }, window, firstRow) {}

  // out[x] = formula(sum[x], others[x]...) for the next row. `out` may be that row of the source,
  // or one of the others. The formula is under the rules of mapSamples.
  template <typename Out, typename Formula = std::identity, typename... Others>
  void next(Out* out, Formula formula = {}, const Others*... others) {
    const Cell* entering = takeRow();
    const Cell* leaving = ringRow(taken_);
    Cell* partial = partial_.data;
    const int width = size_.width;
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < width; ++x) {
      const Sum sum = static_cast<Sum>(partial[x] + entering[x]);
      partial[x] += entering[x] - leaving[x];
      out[x] = static_cast<Out>(formula(sum, others[x]...));
    }
  }

 private:
  using Cell = std::conditional_t<std::is_same_v<Sum, i32>, u32, Sum>;
  static constexpr int kCellsPerLine = kMemoryAlignment / sizeof(Cell);

  Cell* ringRow(int index) { return ring_.row(index % ring_.height); }

  // Puts the sums along one more source row into the ring.
  const Cell* takeRow() {
    const int index = taken_++;
    const int y = topRow_ + index;
    Cell* sums = ringRow(index);
    if (index > 0 && (y <= 0 || y >= size_.height)) {
      std::copy_n(ringRow(index - 1), size_.width, sums);
    } else if constexpr (std::is_floating_point_v<Sum>) {
      rowWindows_.slideSum(source_(std::max(y, 0)), sums);
    } else {
      rowWindows_.fold(source_(std::max(y, 0)), sums, std::plus<Cell>());
    }
    return sums;
  }

  Size size_;
  RowSource source_;
  RowWindows<Cell> rowWindows_;
  OwnedPlane<Cell> ring_;
  OwnedPlane<Cell> partial_;  // the next row's sums, less the lowest row of their windows
  int topRow_;
  int taken_ = 0;
};

// The formula that turns a window's sum into its mean. Integers round to the nearest.
template <typename T>
class BoxMean {
 public:
  explicit BoxMean(Window window) : scale_(1.0f / static_cast<float>(window.size().area())) {}

  template <typename Sum>
  T operator()(Sum sum) const {
    const float mean = scale_ * static_cast<float>(sum);
    if constexpr (std::is_same_v<T, u8>) {
      return static_cast<u8>(static_cast<int>(mean + 0.5f));
    } else if constexpr (std::is_integral_v<T>) {
      return roundTo<T>(mean);
    } else {
      return mean;
    }
  }

 private:
  float scale_;
};

// The same through a reciprocal of kBits fraction bits, which is cut short. Without the rounding
// term, a flat area of v therefore comes out as v - 1.
template <int kBits, bool kRounds>
class FixedPointMean {
 public:
  explicit FixedPointMean(Window window)
      : scale_(static_cast<u32>((1 << kBits) / window.size().area())) {}

  int operator()(u32 sum) const {
    return static_cast<int>((sum * scale_ + (kRounds ? 1 << (kBits - 1) : 0)) >> kBits);
  }

 private:
  u32 scale_;
};

// dst(x, y) = formula(sum of the window around (x, y), src(x, y)). `dst` may be `src`.
template <typename Sum, typename T, typename Formula>
void mapWindowSums(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, Window window,
                   int bandHeight, Formula formula) {
  filterInBands(memory, src, dst, window.yRadius, bandHeight, [&](const BandSource<T>& source) {
    const Range band = source.band();
    const auto sourceRow = [&source](int y) { return source.row(y); };
    WindowSums<T, Sum> sums(memory, src.size(), sourceRow, window, band.begin);
    for (int y = band.begin; y < band.end; ++y) sums.next(dst.row(y), formula, src.row(y));
  });
}

// The same for 8-bit planes, with the narrowest sums that the window allows.
template <typename Formula>
void mapWindowSums(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst, Window window,
                   Formula formula) {
  const int bandHeight = usualBandHeight(src.size());
  if (window.hasNarrowSums()) {
    mapWindowSums<u16>(memory, src, dst, window, bandHeight, formula);
  } else {
    mapWindowSums<i32>(memory, src, dst, window, bandHeight, formula);
  }
}

}  // namespace lowlux
