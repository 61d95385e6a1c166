// Fine detail: taking it from a plane, and adding it back.
#pragma once

#include <algorithm>

#include "kernels/binomial.h"
#include "kernels/byte_pair.h"
#include "kernels/pyramid.h"

namespace lowlux::gloaming {

// out[x] = code(sample - its 5 x 5 binomial mean) for row y of `src`, whose edges repeat.
// `meanRow` is scratch, and may be `out`.
template <typename T, typename Out, typename Code>
void binomialDetailRow(Plane<const T> src, int y, Out* out, T* meanRow, Code code) {
  binomialRow<5, 1>(src, y, meanRow, src.width, kRepeatedBorders);
  mapRow(
      out, src.width,
      [code](T sample, T mean) -> Out { return code(static_cast<i16>(sample - mean)); }, src.row(y),
      meanRow);
}

// Detail as a byte around kNoDetail; differences of one level become 0.
inline constexpr auto kDetailByte = [](i16 difference) {
  const i16 kept = -1 <= difference && difference <= 1 ? 0 : difference;
  return clampToByte(kept + kNoDetail);
};

// sample + change / 16, halves up, all in Wide integers.
template <typename Wide>
struct LimitedChange {
  Wide limitQ4;  // the most that is added or taken away
  Wide top;      // the highest result

  Wide operator()(Wide sample, Wide changeQ4) const {
    const Wide lowest = static_cast<Wide>(-limitQ4);
    const Wide change = std::min(std::max(changeQ4, lowest), limitQ4);
    const Wide sum = static_cast<Wide>(sample + (static_cast<Wide>(change + 8) >> 4));
    return std::min(std::max<Wide>(sum, 0), top);
  }
};

}  // namespace lowlux::gloaming
