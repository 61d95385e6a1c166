/*
 * Fits, in the window around each pixel, a line that predicts the source from the guide, then
 * averages the fits of the windows covering a pixel and applies that mean to its guide value.
 * coefficients() makes the planes of slopes and offsets through fitWindows, and applyFits sums
 * them up in a second pass. Both passes draw their window sums from TermSums, one object per band
 * of rows. The first pass must be complete before the second begins, because a band's windows
 * reach into neighbouring bands.
 */
#include "imagelib/filters/guided_filter.h"

#include <array>
#include <cmath>
#include <type_traits>

#include "base/log.h"

namespace lowlux::wicken {
namespace {

// Sums of kCount terms over the windows of one row after another. Float sums depend on their order,
// which is this one: column sums slide down, a window slides along them, and each step adds the
// difference of what enters and what leaves. (WindowSums adds along the rows first.)
template <typename Sum, int kCount>
class TermSums {
 public:
  // Integer sums are handed out as doubles. Those that get multiplied are small enough to be exact,
  // so their product rounds like the integer one but cannot overflow.
  using Real = std::conditional_t<std::is_integral_v<Sum>, double, Sum>;
  using Terms = std::array<Sum, kCount>;

  // The column sums must start at 0, because forEachRow adds to what they hold; one object
  // therefore serves one call of forEachRow.
  TermSums(MemoryManager* memory, int width, int radius)
      : width_(width),
        radius_(radius),
        paddedColumns_(memory, {width + 2 * radius, kCount}, 0),
        windows_(memory, {width, kCount}) {}

  // Sums up terms(first(x, y), second(x, y)) and calls use(y, sums) for each of the rows, where
  // sums.row(k) holds the window sums of term k.
  template <typename First, typename Second>
  void forEachRow(Range rows, Plane<First> first, Plane<Second> second, auto terms, auto use) {
    // Samples are cast to Sum before they reach terms, so that products are formed in that type.
    const auto termsOfRow = [=](int y) {
      return [terms, a = first.clampedRow(y), b = second.clampedRow(y)](int x) -> Terms {
        return terms(static_cast<Sum>(a[x]), static_cast<Sum>(b[x]));
      };
    };
    // Fills the column sums with the window of the first row. With radius 2 at row 0 this takes
    // rows -2 to 2, so row 0 counts three times.
    for (int y = rows.begin - radius_; y <= rows.begin + radius_; ++y) {
      slideDown(termsOfRow(y), [](int) { return Terms{}; });
    }
    for (int y = rows.begin; y < rows.end; ++y) {
      // The first row's sums are already in place. With radius 2, moving to row 1 brings in row 3
      // and drops row -2, a copy of row 0.
      if (y > rows.begin) slideDown(termsOfRow(y + radius_), termsOfRow(y - radius_ - 1));
      repeatEdgeColumns();
      slideAlong();
      use(y, ConstPlane<Real>(windows_));
    }
  }

 private:
  Plane<Sum> columnSums() { return paddedColumns_.crop({radius_, 0, radius_ + width_, kCount}); }

  void slideDown(auto entering, auto leaving) {
    const Plane<Sum> columns = columnSums();
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = 0; x < columns.width; ++x) {
      const Terms in = entering(x), out = leaving(x);
      for (int k = 0; k < kCount; ++k) columns.at(x, k) += in[k] - out[k];
    }
  }

  void repeatEdgeColumns() {
    for (int k = 0; k < kCount; ++k) {
      // The view starts radius_ samples into the buffer, so writing before row[0] stays within it.
      // This has to follow each slideDown, which updates only the inner columns.
      Sum* const row = columnSums().row(k);
      std::fill_n(row - radius_, radius_, row[0]);
      std::fill_n(row + width_, radius_, row[width_ - 1]);
    }
  }

  // Each sum is a chain of dependent additions; side by side, the chains hide each other's waits.
  void slideAlong() {
    const Plane<Sum> columns = columnSums();
    const Plane<Real> windows = windows_;
    const int radius = radius_;
    Terms sums;
    // The window at x = 0 holds radius copies of column 0 on its left, then columns 0 to radius.
    for (int k = 0; k < kCount; ++k) sums[k] = radius * columns.at(0, k);
    for (int x = 0; x <= radius; ++x) {
      for (int k = 0; k < kCount; ++k) sums[k] += columns.at(x, k);
    }
    for (int k = 0; k < kCount; ++k) windows.at(0, k) = static_cast<Real>(sums[k]);
    for (int x = 1; x < windows.width; ++x) {
      for (int k = 0; k < kCount; ++k) {
        sums[k] += columns.at(x + radius, k) - columns.at(x - radius - 1, k);
        windows.at(x, k) = static_cast<Real>(sums[k]);
      }
    }
  }

  const int width_;
  const int radius_;
  OwnedPlane<Sum> paddedColumns_;
  OwnedPlane<Real> windows_;
};

template <typename Real>
Real inverseWindowArea(int radius) {
  const i64 side = 2 * radius + 1;
  return 1 / static_cast<Real>(side * side);
}

// From the window sums of I, I * I, p and I * p, for a guide I and a source p.
template <typename Real>
void fitRow(Plane<const Real> sums, double inverseArea, double eps, float* a, float* b) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < sums.width; ++x) {
    const Real i = sums.at(x, 0), ii = sums.at(x, 1), p = sums.at(x, 2), ip = sums.at(x, 3);
    // Rounding can push the difference slightly below 0; abs keeps the divisor of the slope from
    // falling under eps.
    const double variance = std::abs(ii - i * i * inverseArea) * inverseArea;
    const double covariance = (ip - i * p * inverseArea) * inverseArea;
    // Nine samples with i = 9, ii = 18, p = 18 and ip = 36 have variance 1 and covariance 2. An
    // eps of 1 halves the slope from 2 to 1, and b becomes (18 - 9) / 9 = 1. In a flat window a
    // positive eps gives slope 0, and b is the mean of p.
    const double slope = covariance / (variance + eps);
    a[x] = static_cast<float>(slope);
    b[x] = static_cast<float>((p - slope * i) * inverseArea);
  }
}

// From the window sums of I and I * I.
template <typename Real>
void fitSelfGuidedRow(Plane<const Real> sums, double inverseArea, double eps, float* a, float* b) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 0; x < sums.width; ++x) {
    const Real i = sums.at(x, 0), ii = sums.at(x, 1);
    const double variance = std::abs(ii - i * i * inverseArea) * inverseArea;
    // The guide's covariance with itself is its variance, so a positive eps keeps the slope from 0
    // to 1, and b supplies the rest of the mean.
    const double slope = variance / (variance + eps);
    a[x] = static_cast<float>(slope);
    b[x] = static_cast<float>((1 - slope) * i * inverseArea);
  }
}

template <typename Sum, typename Guide, typename Sample>
void fitWindows(MemoryManager* memory, Plane<const Guide> guide, Plane<const Sample> src,
                GuidedCoefficients& fits, Range rows, int radius, double eps) {
  const double inverseArea = inverseWindowArea<double>(radius);
  if constexpr (std::is_same_v<Guide, Sample>) {
    // An equal start address is taken to mean the same plane, which needs two terms instead of
    // four. Planes that share it must therefore share their layout too.
    if (guide.data == src.data) {
      const auto terms = [](Sum i, Sum) { return std::array{i, i * i}; };
      TermSums<Sum, 2> windows(memory, guide.width, radius);
      return windows.forEachRow(rows, guide, guide, terms, [&](int y, auto sums) {
        fitSelfGuidedRow(sums, inverseArea, eps, fits.a.row(y), fits.b.row(y));
      });
    }
  }
  const auto terms = [](Sum i, Sum p) { return std::array{i, i * i, p, i * p}; };
  TermSums<Sum, 4> windows(memory, guide.width, radius);
  windows.forEachRow(rows, guide, src, terms, [&](int y, auto sums) {
    fitRow(sums, inverseArea, eps, fits.a.row(y), fits.b.row(y));
  });
}

template <typename Guide, typename Sample>
void applyFits(MemoryManager* memory, Plane<const Guide> guide, const GuidedCoefficients& fits,
               Plane<Sample> dst, Range rows, const GuidedFilterParams<Sample>& params) {
  const float inverseArea = inverseWindowArea<float>(params.radius);
  const float lower = static_cast<float>(params.lower), upper = static_cast<float>(params.upper);
  const auto output = [=](float sumA, float sumB, Guide i) {
    float value = (sumB + sumA * static_cast<float>(i)) * inverseArea;
    // A NaN fails this comparison and becomes lower. Clamping before the rounding keeps the value
    // in the range of Sample as long as the bounds are.
    value = value > lower ? value : lower;
    value = value > upper ? upper : value;
    if constexpr (std::is_integral_v<Sample>) {
      return roundTo<Sample>(value);
    } else {
      return value;
    }
  };
  const auto terms = [](float a, float b) { return std::array{a, b}; };
  TermSums<float, 2> windows(memory, dst.width, params.radius);
  windows.forEachRow(rows, fits.a.view(), fits.b.view(), terms, [&](int y, auto sums) {
    mapRow(dst.row(y), dst.width, output, sums.row(0), sums.row(1), guide.row(y));
  });
}

}  // namespace

template <typename Guide, typename Sample, typename Sum>
GuidedCoefficients GuidedFilter<Guide, Sample, Sum>::coefficients(MemoryManager* memory,
                                                                  ConstPlane<Guide> guide,
                                                                  ConstPlane<Sample> src,
                                                                  const Params& params) const {
  const i64 side = 2 * i64{params.radius} + 1;
  // The window must be smaller than the plane, so a radius of 3 needs at least 8 x 8 samples.
  // Otherwise the result is empty, and operator() leaves dst unwritten.
  if (!check(params.radius > 0 && side < src.width && side < src.height,
             "WK_Assert failed: (xyrad > 0) && (xysize < scols) && (xysize < srows)")) {
    return {};
  }
  GuidedCoefficients fits{{memory, src.size()}, {memory, src.size()}};
  // Each band writes only its own rows of fits and starts its sums afresh, so params.parts can
  // change the last bits where Sum is a floating type.
  parallelFor({0, src.height}, params.parts, [&](Range rows) {
    fitWindows<Sum>(memory, guide, src, fits, rows, params.radius, params.eps);
  });
  return fits;
}

template <typename Guide, typename Sample, typename Sum>
void GuidedFilter<Guide, Sample, Sum>::operator()(MemoryManager* memory, ConstPlane<Guide> guide,
                                                  ConstPlane<Sample> src, Plane<Sample> dst,
                                                  const Params& params) const {
  const GuidedCoefficients fits = coefficients(memory, guide, src, params);
  if (fits.a.empty()) return;
  // The source has been read in full by now, so dst may share its memory. The guide is still
  // needed, but only in the row being written.
  parallelFor({0, dst.height}, params.parts,
              [&](Range rows) { applyFits(memory, guide, fits, dst, rows, params); });
}

template struct GuidedFilter<u8, u8, float>;
template struct GuidedFilter<u8, u8, double>;
template struct GuidedFilter<i16, i16, i64>;
template struct GuidedFilter<i16, i16, double>;
template struct GuidedFilter<u8, i16, float>;
template struct GuidedFilter<i16, i32, i64>;
template struct GuidedFilter<i32, float, float>;

}  // namespace lowlux::wicken
