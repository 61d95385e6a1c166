/*
 * Runs eight directions one after another through the same few planes and gathers them in `sums`.
 * Each turn takes a second derivative, measures the lines at right angles to it, and blends the
 * derivative with its line means. Only after the last turn are the sums fused into `detail`.
 */
#include "gloaming/threaded/directional_detail.h"

#include "gloaming/threaded/blends.h"
#include "gloaming/threaded/line_kernels.h"

namespace lowlux::gloaming {
namespace {

struct Direction {
  FiveTaps derivative;
  FiveTaps line;  // at right angles to it
};

// The far taps show the right angle: in the fifth pair (-1, 2) and (2, 1) have the product -2 + 2
// = 0.
constexpr Direction kDirections[] = {
    {{{0, 1}, {0, 2}}, {{1, 0}, {2, 0}}},    //
    {{{-1, 1}, {-2, 2}}, {{1, 1}, {2, 2}}},  //
    {{{1, 0}, {2, 0}}, {{0, 1}, {0, 2}}},    //
    {{{1, 1}, {2, 2}}, {{-1, 1}, {-2, 2}}},  //
    {{{0, 1}, {-1, 2}}, {{1, 0}, {2, 1}}},   //
    {{{-1, 0}, {-2, 1}}, {{0, 1}, {1, 2}}},  //
    {{{1, 0}, {2, 1}}, {{0, 1}, {-1, 2}}},   //
    {{{0, 1}, {1, 2}}, {{-1, 0}, {-2, 1}}},
};

// The weights sum to 0, so a flat stretch gives 0.
constexpr TapWeights kSecondDerivative{{-1, -4, 10, -4, -1}, 16};
constexpr int kSmallestDerived = 5;
constexpr int kSmallestSmoothed = 9;

}  // namespace

template <typename T>
Result DirectionalDetail(MemoryManager* memory, ConstPlane<T> src, Plane<i16> detail) {
  const int shorterSide = std::min(src.width, src.height);
  if (shorterSide < kSmallestDerived) {
    fillPlane(detail, 0);
    return kOk;
  }
  return reportingOutOfMemory([&] {
    OwnedPlane<i16> derivative(memory, src.size());
    OwnedLinePlanes stats(memory, src.size()), smoothed(memory, src.size());
    DirectionSums sums(memory, src.size());
    for (const Direction& direction : kDirections) {
      // From the second turn on, the plane still holds the previous direction's blended result.
      fillPlane(derivative, 0);
      DirectionalTapFilter<T>(src, direction.derivative, kSecondDerivative, derivative);
      LineStatsThreaded<T>(src, derivative, direction.line, stats);
      // With a shorter side of 5 to 8 the derivative enters the sums unblended.
      if (shorterSide >= kSmallestSmoothed) {
        LineSmoothThreaded(stats, direction.line, smoothed);
        WeightedBlendBands(derivative, smoothed, derivative);
      }
      sums.add(stats.weights, derivative);
    }
    DirectionFuseThreaded(sums, detail);
    return kOk;
  });
}

template Result DirectionalDetail<u8>(MemoryManager*, ConstPlane<u8>, Plane<i16>);
template Result DirectionalDetail<u16>(MemoryManager*, ConstPlane<u16>, Plane<i16>);

}  // namespace lowlux::gloaming
