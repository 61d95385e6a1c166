#include "kernels/median.h"

#include "kernels/filter_bands.h"

namespace lowlux {
namespace {

// By value, unlike std::min and std::max, whose references can keep a loop from vectorising.
u8 lesser(u8 a, u8 b) { return a < b ? a : b; }
u8 greater(u8 a, u8 b) { return a < b ? b : a; }

u8 lowest(u8 a, u8 b, u8 c) { return lesser(lesser(a, b), c); }
u8 middle(u8 a, u8 b, u8 c) { return greater(lesser(a, b), lesser(greater(a, b), c)); }
u8 highest(u8 a, u8 b, u8 c) { return greater(greater(a, b), c); }

// With each column of three sorted, the median of nine is the middle of three candidates.
void medianOfRows(const u8* a, const u8* b, const u8* c, u8* out, int width) {
  const auto low = [=](int x) { return lowest(a[x], b[x], c[x]); };
  const auto mid = [=](int x) { return middle(a[x], b[x], c[x]); };
  const auto high = [=](int x) { return highest(a[x], b[x], c[x]); };
  LOWLUX_INDEPENDENT_ITERATIONS
  for (int x = 1; x < width - 1; ++x) {
    out[x] = middle(highest(low(x - 1), low(x), low(x + 1)), middle(mid(x - 1), mid(x), mid(x + 1)),
                    lowest(high(x - 1), high(x), high(x + 1)));
  }
  out[0] = b[0];
  out[width - 1] = b[width - 1];
}

}  // namespace

void medianFilter3x3(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst) {
  if (src.empty()) return;
  const auto filterBand = [&](const BandSource<u8>& source) {
    const OwnedPlane<u8> unfiltered(memory, {src.width, 2});
    const u8* above = source.row(std::max(source.band().begin - 1, 0));
    for (int y = source.band().begin; y < source.band().end; ++y) {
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
