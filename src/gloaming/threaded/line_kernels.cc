/*
 * Rates how much five samples along a line vary, averages a derivative over the same five, and
 * merges such planes into one. LineStatsThreaded fills a pair of weight and mean planes,
 * LineSmoothThreaded averages such a pair along its line into another, and DirectionSums gathers
 * planes by the calmness of their weights until DirectionFuseThreaded divides its two sums.
 * DirectionalTapFilter stands apart as a plain five-tap filter over the same kind of tap pointers.
 */
#include "gloaming/threaded/line_kernels.h"

#include "gloaming/denoise/line_weights.h"
#include "kernels/border.h"

namespace lowlux::gloaming {
namespace {

constexpr int kTapReach = 2;
// A variance of 15, scaled as the spread of five samples.
constexpr float kLineNoise = 15.0f * 5 * 5;

// The rows whose sample x is the tap of pixel (first.x + x, first.y).
template <typename T>
auto tapRows(Plane<T> plane, const FiveSteps& taps, Point<int> first) {
  std::array<T*, 5> rows;
  for (int i = 0; i < 5; ++i) {
    // The offset depends on the plane's own layout, so two planes need two sets of pointers even
    // for the same taps.
    rows[i] = &plane.at(first.x, first.y) + offsetOf(taps[i], plane);
  }
  return rows;
}

i16 rounded(float value) { return roundTo<i16>(double{value}); }

void repeatIntoFrame(LinePlanes planes, const Rect& inner) {
  extendPlane(planes.weights, inner, Border::kRepeat);
  extendPlane(planes.means, inner, Border::kRepeat);
}

}  // namespace

template <typename T>
void DirectionalTapFilter(ConstPlane<T> src, const FiveSteps& taps, const TapWeights& weights,
                          Plane<i16> dst) {
  const Rect inner = interiorOf(src.size(), kTapReach);
  if (inner.empty()) return;
  forRows({inner.top, inner.bottom}, [&](int y) {
    const auto rows = tapRows(src, taps, {inner.left, y});
    for (int x = 0; x < inner.width(); ++x) {
      int sum = 0;
      for (int i = 0; i < 5; ++i) sum += weights.weights[i] * rows[i][x];
      // Division truncates toward zero, so the 8 goes away from zero: with divisor 16, a sum of 24
      // becomes 32 / 16 = 2 and -24 becomes -2. A sum of 0 turns into -8, which still gives 0
      // there.
      dst.at(inner.left + x, y) = static_cast<i16>((sum > 0 ? sum + 8 : sum - 8) / weights.divisor);
    }
  });
}

template <typename T>
void LineStatsThreaded(ConstPlane<T> src, ConstPlane<i16> derivative, FiveTaps line,
                       LinePlanes out) {
  const Rect inner = interiorOf(src.size(), kTapReach);
  forRows({inner.top, inner.bottom}, [&](int y) {
    const auto samples = tapRows(src, line, {inner.left, y});
    const auto derivatives = tapRows(derivative, line, {inner.left, y});
    for (int x = 0; x < inner.width(); ++x) {
      int sum = 0, squares = 0, total = 0;
      for (int i = 0; i < 5; ++i) {
        sum += samples[i][x];
        squares += samples[i][x] * samples[i][x];
        total += derivatives[i][x];
      }
      // This is 25 times the variance: 10, 10, 10, 10, 20 give 5 * 800 - 60 * 60 = 400, and so 400
      // / 775 of the full weight. Equal samples give 0, and the divisor below is then 375.
      const float spread = static_cast<float>(5 * squares - sum * sum);
      out.weights.at(inner.left + x, y) = rounded(spread / (kLineNoise + spread) * kFullLineWeight);
      out.means.at(inner.left + x, y) = rounded(static_cast<float>(total) * 0.2f);
    }
  });
  repeatIntoFrame(out, inner);
}

void LineSmoothThreaded(LinePlanes stats, FiveTaps line, LinePlanes out) {
  const Rect inner = interiorOf(stats.weights.size(), 2 * kTapReach);
  forRows({inner.top, inner.bottom}, [&](int y) {
    for (int x = inner.left; x < inner.right; ++x) {
      // Starting at 1 keeps the divisor from being 0 when both ends have a calmness of 0; both
      // results are then 0.
      int total = 1, weights = 0, means = 0;
      for (const Point<int> end : {Point{x, y} - line.far * 2, Point{x, y} + line.far * 2}) {
        const int weight = stats.weights.at(end.x, end.y);
        total += calmness(weight);
        weights += calmness(weight) * weight;
        means += calmness(weight) * stats.means.at(end.x, end.y);
      }
      // Adding 0.5 and truncating rounds only values that are not negative; the means are signed
      // and go through rounded() instead.
      out.weights.at(x, y) = truncateTo<i16>(static_cast<float>(weights) / total + 0.5f);
      out.means.at(x, y) = rounded(static_cast<float>(means) / total);
    }
  });
  repeatIntoFrame(out, inner);
}

void DirectionSums::add(ConstPlane<i16> weights, ConstPlane<i16> plane) {
  const auto addWeighted = [](int sum, int weight, int value) {
    return sum + calmness(weight) * value;
  };
  mapInParts(weighted, addWeighted, weighted, weights, plane);
  mapInParts(
      total, [](int sum, int weight) { return sum + calmness(weight); }, total, weights);
}

// Needs at least one earlier add, since the totals start at 0 and are the divisor here.
void DirectionFuseThreaded(const DirectionSums& sums, Plane<i16> dst) {
  mapInParts(
      dst, [](float sum, float total) { return rounded(sum / total); }, sums.weighted, sums.total);
}

template void DirectionalTapFilter<u8>(ConstPlane<u8>, const FiveSteps&, const TapWeights&,
                                       Plane<i16>);
template void DirectionalTapFilter<u16>(ConstPlane<u16>, const FiveSteps&, const TapWeights&,
                                        Plane<i16>);
template void LineStatsThreaded<u8>(ConstPlane<u8>, ConstPlane<i16>, FiveTaps, LinePlanes);
template void LineStatsThreaded<u16>(ConstPlane<u16>, ConstPlane<i16>, FiveTaps, LinePlanes);

}  // namespace lowlux::gloaming
