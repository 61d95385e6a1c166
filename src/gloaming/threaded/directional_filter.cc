/*
 * Works in two passes over the rows. The first takes nine samples along each of four directions
 * and turns the guide's spread into a weight and the values into a mean. The second picks, at each
 * pixel, the directions whose weight is nearly the lowest and averages three points of each. It
 * needs the first pass finished, since it also reads other rows.
 */
#include "gloaming/threaded/directional_filter.h"

#include <cmath>
#include <functional>
#include <limits>

namespace lowlux::gloaming {
namespace {

constexpr int kLineLength = 2 * kLineRadius + 1;
constexpr int kWeightGate = 64;

template <typename T, typename Term>
i32 sumAlong(const T* centre, std::ptrdiff_t step, Term term) {
  i32 sum = 0;
  for (int i = -kLineRadius; i <= kLineRadius; ++i) sum += term(i32{centre[i * step]});
  return sum;
}

// Means are rounded by adding a half and cutting toward zero. Left of this column the half is
// exact, from it on it is 4/9; only negative sums tell the two apart.
template <typename Guide>
int endOfExactHalves(int width) {
  // For a width of 30 there are 21 columns to group: groups of 8 end at 4 + 16 = 20, groups of 4
  // at 4 + 20 = 24.
  constexpr int kGroup = sizeof(Guide) == 1 ? 8 : 4;
  return kLineRadius + roundDown(std::max(width - kLineLength, 0), kGroup);
}

struct Sums {
  i32 calmness = 0;
  i32 weights = 0;
  i32 means = 0;
};

}  // namespace

template <typename Value, typename Guide>
void DirectionalStatsBands(ConstPlane<Value> values, ConstPlane<Guide> guide, float noiseVariance,
                           const FourLines& lines) {
  const Rect inner = interiorOf(values.size(), kLineRadius);
  // The spread measured below, 9 * squares - sum * sum, is 81 times the variance, so the noise is
  // scaled by 81 as well. NaN becomes infinity, which exceeds every finite spread.
  const float noise = std::isnan(noiseVariance) ? std::numeric_limits<float>::infinity()
                                                : kLineLength * noiseVariance * kLineLength;
  const int exactEnd = endOfExactHalves<Guide>(values.width);
  forRows({inner.top, inner.bottom}, [&](int y) {
    for (std::size_t d = 0; d < lines.size(); ++d) {
      const std::ptrdiff_t valueStep = offsetOf(kLineSteps[d], values);
      const std::ptrdiff_t guideStep = offsetOf(kLineSteps[d], guide);
      const Value* const valueRow = values.row(y);
      const Guide* const guideRow = guide.row(y);
      i16* const weights = lines[d].weights.row(y);
      i16* const means = lines[d].means.row(y);
      LOWLUX_INDEPENDENT_ITERATIONS
      for (int x = inner.left; x < inner.right; ++x) {
        const i32 sum = sumAlong(guideRow + x, guideStep, std::identity());
        const i32 squares = sumAlong(guideRow + x, guideStep, [](i32 v) { return v * v; });
        // At the limit of 3640 the sum is 32760 and either product at most 1,073,217,600, which
        // fits 32 bits.
        weights[x] = static_cast<i16>(lineWeight(kLineLength * squares - sum * sum, noise));
        const i32 total = sumAlong(valueRow + x, valueStep, std::identity());
        // A total of -13 gives -17 / 18 = 0 left of exactEnd, and -18 / 18 = -1 from it on.
        means[x] =
            static_cast<i16>((2 * total + kLineLength - (x >= exactEnd)) / (2 * kLineLength));
      }
    }
  });
}

// `out` must not share planes with `lines`: the ends of a line are read from other pixels, which
// might already be overwritten.
void DirectionalCombineBands(const FourLines& lines, LinePlanes out) {
  const Rect inner = interiorOf(out.weights.size(), kLineRadius);
  forRows({inner.top, inner.bottom}, [&](int y) {
    LOWLUX_INDEPENDENT_ITERATIONS
    for (int x = inner.left; x < inner.right; ++x) {
      int lowest = kFullLineWeight;
      for (const LinePlanes& line : lines) lowest = std::min<int>(lowest, line.weights.at(x, y));

      Sums sums;
      for (std::size_t d = 0; d < lines.size(); ++d) {
        // The gate looks at the centre only. With a lowest weight of 20, a line of 84 takes part
        // with its three points, and one of 85 with none.
        const bool takesPart = lines[d].weights.at(x, y) - lowest <= kWeightGate;
        // The ends lie 4 steps off, so a pixel in column 6 can read column 2, which the first pass
        // leaves unwritten.
        for (int reach = -kLineRadius; reach <= kLineRadius; reach += kLineRadius) {
          const Point at = Point{x, y} + kLineSteps[d] * reach;
          const int weight = lines[d].weights.at(at.x, at.y);
          const int share = takesPart * calmness(weight);
          sums.calmness += share;
          sums.weights += share * weight;
          sums.means += share * lines[d].means.at(at.x, at.y);
        }
      }
      out.weights.at(x, y) = static_cast<i16>(roundedQuotient(sums.weights, sums.calmness));
      out.means.at(x, y) = static_cast<i16>((sums.means + sums.calmness / 2) / sums.calmness);
    }
  });
}

template void DirectionalStatsBands<u8, u8>(ConstPlane<u8>, ConstPlane<u8>, float,
                                            const FourLines&);
template void DirectionalStatsBands<u8, u16>(ConstPlane<u8>, ConstPlane<u16>, float,
                                             const FourLines&);
template void DirectionalStatsBands<i16, u8>(ConstPlane<i16>, ConstPlane<u8>, float,
                                             const FourLines&);
template void DirectionalStatsBands<i16, u16>(ConstPlane<i16>, ConstPlane<u16>, float,
                                              const FourLines&);
template void DirectionalStatsBands<i16, i16>(ConstPlane<i16>, ConstPlane<i16>, float,
                                              const FourLines&);

}  // namespace lowlux::gloaming
