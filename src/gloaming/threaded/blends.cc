/*
 * Each function hands mapInParts a lambda that joins the value, line mean and line weight of one
 * position, so a result needs no neighbour.
 */
#include "gloaming/threaded/blends.h"

#include <cstdlib>

#include "gloaming/denoise/line_weights.h"

namespace lowlux::gloaming {

void LevelBlendBands(ConstPlane<u8> values, LinePlanes lines, Plane<u8> dst) {
  const auto blend = [](int value, int mean, int weight) {
    return std::min(blendByStructure(value, mean, weight), Depth<u8>::kTop);
  };
  mapInParts(dst, blend, values, lines.means, lines.weights);
}

void WeightedBlendBands(ConstPlane<i16> values, LinePlanes lines, Plane<i16> dst) {
  const auto blend = [](int value, int mean, int weight) {
    for (const int distance : {14, 21}) {
      // At a distance of 25 both rounds apply, so a weight of 101 becomes 152 and then 228.
      weight = std::abs(value - mean) >= distance ? (3 * weight + 1) >> 1 : weight;
    }
    return std::min(blendByStructure(value, mean, weight), Depth<u16>::kTop);
  };
  mapInParts(dst, blend, values, lines.means, lines.weights);
}

}  // namespace lowlux::gloaming
