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

// Detail as a byte around kNoDetail; a difference of one level is none.
inline constexpr auto kDetailByte = [](i16 difference) {
  const i16 kept = -1 <= difference && difference <= 1 ? 0 : difference;
  return clampToByte(kept + kNoDetail);
};

// sample + detail x gain / 16, halves up. All in 16 bits: the product wraps.
struct DetailGain {
  i16 gainQ4;
  i16 limitQ4;  // the most that is added or taken away; 0 to 16 x 1023
  i16 top;      // the highest result

  i16 operator()(i16 sample, i16 detail) const {
    const i16 lowest = static_cast<i16>(-limitQ4);
    const i16 scaled = static_cast<i16>(detail * gainQ4);
    const i16 change = std::min(std::max(scaled, lowest), limitQ4);
    const i16 sum = static_cast<i16>(sample + (static_cast<i16>(change + 8) >> 4));
    return std::min(std::max<i16>(sum, 0), top);
  }
};

}  // namespace lowlux::gloaming
