#include "kernels/histogram.h"

#include <functional>

#include "base/plane_ops.h"

namespace lowlux {

// Masks and dark frames are long runs of one value, so neighbours count apart and do not wait for
// each other.
ByteHistogram histogramOf(ConstPlane<u8> plane) {
  constexpr int kLanes = 4;
  std::array<ByteHistogram, kLanes> lanes{};
  for (int y = 0; y < plane.height; ++y) {
    const u8* row = plane.row(y);
    for (int x = 0; x < plane.width; ++x) ++lanes[x % kLanes][row[x]];
  }
  ByteHistogram total{};
  for (const ByteHistogram& lane : lanes) {
    mapRow(total.data(), 256, std::plus(), total.data(), lane.data());
  }
  return total;
}

}  // namespace lowlux
