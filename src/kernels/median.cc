/*
 * Replaces samples by the median of their neighbourhood, band by band, keeping unfiltered copies
 * of recent rows so that the output may overwrite the input.
 */
#include "kernels/median.h"

#include "kernels/filter_bands.h"

namespace lowlux {
namespace {

void medianOfRows(const u8* a, const u8* b, const u8* c, u8* out, int width) {
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 1; x < width - 1; ++x) out[x] = medianOfNine(a, b, c, x - 1, x, x + 1);
  out[0] = b[0];
  out[width - 1] = b[width - 1];
}

}  // namespace

void medianFilter3x3(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  if (src.empty()) return;
  const auto filterBand = [&](const BandSource<u8>& source) {
    OwnedPlane<u8> unfiltered(memory, {src.width, 2});
    const u8* above = source.row(std::max(source.band().begin - 1, 0));
    for (int y = source.band().begin; y < source.band().end; ++y) {
      // In place, row y - 1 of `dst` is already filtered, so the two slots alternate: `above`
      // still holds that row unfiltered while row y is copied into the other.
      u8* centre = unfiltered.row(y % 2);
      std::copy_n(source.row(y), src.width, centre);
      if (y == 0 || y == src.height - 1) {
        std::copy_n(centre, src.width, dst.row(y));
      } else {
        medianOfRows(above, centre, source.row(y + 1), dst.row(y), src.width);
      }
      above = centre;
    }
  };
  filterInBands(memory, src, dst, 1, usualBandHeight(src.size()), filterBand);
}

}  // namespace lowlux
