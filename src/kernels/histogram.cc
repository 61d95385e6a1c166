#include "kernels/histogram.h"

#include <functional>
#include <span>
#include <vector>

#include "base/parallel.h"
#include "base/plane_ops.h"

namespace lowlux {
namespace {

ByteHistogram sumOf(std::span<const ByteHistogram> histograms) {
  ByteHistogram total{};
  for (const ByteHistogram& histogram : histograms) {
    mapRow(total.data(), 256, std::plus(), total.data(), histogram.data());
  }
  return total;
}

// In masks and dark frames one value fills long runs. Neighbours are therefore counted in different
// tables: additions to the same counter would wait for each other.
ByteHistogram histogramOfRows(ConstPlane<u8> plane) {
  constexpr int kLanes = 4;
  std::array<ByteHistogram, kLanes> lanes{};
  for (int y = 0; y < plane.height; ++y) {
    const u8* row = plane.row(y);
    for (int x = 0; x < plane.width; ++x) ++lanes[x % kLanes][row[x]];
  }
  return sumOf(lanes);
}

}  // namespace

ByteHistogram histogramOf(ConstPlane<u8> plane) {
  std::vector<ByteHistogram> parts(partsFor(plane.size()));
  const int rows = ceilDiv(plane.height, static_cast<int>(parts.size()));
  parallelFor({0, plane.height}, static_cast<int>(parts.size()),
              [&](Range part) { parts[part.begin / rows] = histogramOfRows(plane.rows(part)); });
  return sumOf(parts);
}

}  // namespace lowlux
