/*
 * Holds the pixel kernels that lead from two planes to window sums: a capped difference, a maximum
 * that spreads it, and a box sum. There are two pairs of the last steps: the 5 x 5 maximum goes
 * with the 6 x 6 sum that halves the size, the 3 x 3 maximum with the 3 x 3 sum that keeps it.
 */
#include "gloaming/control/ghosts/ghost_kernels.h"

#include "base/map_in_parts.h"
#include "gloaming/denoise/bands.h"
#include "gloaming/denoise/filters/local_filters.h"
#include "kernels/border.h"
#include "kernels/min_max_filter.h"

namespace lowlux::gloaming {

void AbsDiffClampParallel8(ConstPlane<u8> a, ConstPlane<u8> b, Plane<u8> dst) {
  const auto difference = [](u8 p, u8 q) {
    return std::min(absoluteDifference(p, q), u8{kLargestDifference});
  };
  mapInParts(dst, difference, a, b);
}

void Max5x5Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  maxFilterU8(memory, src, dst, 2);
}

void Max3x3PlaneParallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  maxFilterU8(memory, src, dst, 1);
  // Copies column 1 over column 0 and the last but one over the last, which is why a width of at
  // least 3 is needed.
  for (int y = 0; y < dst.height; ++y) {
    extendRow(dst.row(y) + 1, dst.width - 2, 1, 1, Border::kRepeat);
  }
}

void BoxSum6x6Down2Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums) {
  assert(2 * sums.width <= src.width);
  constexpr int kBefore = 2;
  // Sums six rows into `columns`, then six neighbouring columns of that. Each band has its own
  // buffer, so bands share no scratch memory. The largest possible sum, 36 x 255 = 9180, fits 16
  // bits.
  forBands({0, sums.height}, [&](Range rows) {
    Buffer<u16> padded(memory, src.width + 2 * kBefore);
    u16* columns = padded.data() + kBefore;
    for (int y = rows.begin; y < rows.end; ++y) {
      const u8* window[6];
      for (int i = 0; i < 6; ++i) window[i] = src.clampedRow(2 * y - kBefore + i);
      LOWLUX_INDEPENDENT_ITERATIONS
      for (int x = 0; x < src.width; ++x) {
        u16 sum = 0;
        for (const u8* row : window) sum += row[x];
        columns[x] = sum;
      }
      extendRow(columns, src.width, kBefore, kBefore, Border::kRepeat);
      for (int x = 0; x < sums.width; ++x) {
        // Index 2x of the padded row is source column 2x - 2. At x = 0 the window covers columns
        // -2 to 3, so column 0 counts three times.
        const u16* c = padded.data() + 2 * x;
        sums.at(x, y) = static_cast<u16>(c[0] + c[1] + c[2] + c[3] + c[4] + c[5]);
      }
    }
  });
}

void BoxSum3x3Parallel8(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums) {
  assert(src.size() == sums.size());
  BoxSumPlaneParallel(memory, src, sums, 1);
}

}  // namespace lowlux::gloaming
