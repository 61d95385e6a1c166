// The guided filter: smooths a source plane but keeps the edges of a guide plane.
//
// Every square window fits source = a * guide + b by least squares, and every output sample is
// mean(a) * guide + mean(b) over the windows that cover it. Windows repeat the plane's edges.
#pragma once

#include <limits>

#include "base/owned_plane.h"
#include "base/parallel.h"

namespace lowlux::wicken {

template <typename Sample>
struct GuidedFilterParams {
  int radius = 0;  // a window has 2 * radius + 1 samples a side
  float eps = 0;   // guide variances well below this count as flat
  // Running sums start afresh in each run of rows, so the cut shows in the last bits of float sums.
  int parts = kParts;
  // The output is clamped to these; NaN becomes `lower`.
  Sample lower = std::numeric_limits<Sample>::lowest();
  Sample upper = std::numeric_limits<Sample>::max();
};

// The fit of the window around each sample.
struct GuidedCoefficients {
  OwnedPlane<float> a;
  OwnedPlane<float> b;
};

// All planes of a call have one size. A guide that is the very same plane as the source takes a
// faster path. A radius below 1, or a window not smaller than the plane, is logged and refused.
// `Sum` is the type in which the windows' statistics are added up.
template <typename Guide, typename Sample, typename Sum>
struct GuidedFilter {
  using Params = GuidedFilterParams<Sample>;

  // `dst` may be the source or the guide. Integers are rounded to nearest, halves away from zero.
  // A refused call leaves `dst` as it was.
  void operator()(MemoryManager* memory, ConstPlane<Guide> guide, ConstPlane<Sample> src,
                  Plane<Sample> dst, const Params& params) const;

  // The fits alone, not yet averaged. A refused call returns empty planes.
  GuidedCoefficients coefficients(MemoryManager* memory, ConstPlane<Guide> guide,
                                  ConstPlane<Sample> src, const Params& params) const;
};

// guidedFilterU8(memory, luma, mask, mask, {.radius = 8, .eps = 8});
inline constexpr GuidedFilter<u8, u8, float> guidedFilterU8;
inline constexpr GuidedFilter<u8, u8, double> guidedFilterU8b;
inline constexpr GuidedFilter<i16, i16, i64> guidedFilterS16a;
inline constexpr GuidedFilter<i16, i16, double> guidedFilterS16b;
inline constexpr GuidedFilter<u8, i16, float> guidedFilterS16c;
inline constexpr GuidedFilter<i16, i32, i64> guidedFilterS32;  // any samples fit up to radius 180
inline constexpr GuidedFilter<i32, float, float> guidedFilterF32;

}  // namespace lowlux::wicken
