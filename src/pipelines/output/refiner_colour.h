// The mask refiner's conversion from full-range BT.601 YUV to RGB. It rounds each chroma term by
// itself, and so differs by a level here and there from kernels/colour.h.
#pragma once

#include "base/image.h"
#include "kernels/byte_pair.h"
#include "kernels/colour.h"

namespace lowlux {
namespace detail {

// What U and V add to the luma in each channel.
template <int kScale, typename Real>
constexpr Rgb chromaTerms(int u, int v) {
  const auto term = [](int chroma, double weight) {
    return static_cast<i32>(Real(chroma - 128) * Real(weight * kScale) + Real(kScale) / 2);
  };
  return {term(v, 1.402), term(u, -0.344136) + term(v, -0.714136), term(u, 1.772)};
}

template <int kScale>
constexpr bool floatIsPreciseEnough() {
  for (int c = 0; c < 256; ++c) {
    if (chromaTerms<kScale, float>(c, 128) != chromaTerms<kScale, double>(c, 128)) return false;
    if (chromaTerms<kScale, float>(128, c) != chromaTerms<kScale, double>(128, c)) return false;
  }
  return true;
}

}  // namespace detail

// Turns U, V into the order of a picture's chroma pairs, and back. It works with a mask because a
// choice made by a flag keeps the loop around it from being vectorised.
class ChromaOrder {
 public:
  explicit ChromaOrder(const ImageRecord& picture) : swap_(picture.u32Format == kNv12 ? 0 : 0xFF) {}

  BytePair operator()(BytePair pair) const {
    const u16 change = (pair.even ^ pair.odd) & swap_;
    return {static_cast<u16>(pair.even ^ change), static_cast<u16>(pair.odd ^ change)};
  }

 private:
  u16 swap_;
};

// 8-bit Y and U, V to RGB of `kScale` times the scale, clamped. Vectorises.
template <int kScale>
inline Rgb refinerRgb(int luma, BytePair uv) {
  static_assert(detail::floatIsPreciseEnough<kScale>());
  const Rgb terms = detail::chromaTerms<kScale, float>(uv.even, uv.odd);
  const int grey = luma * kScale;
  return Rgb{grey + terms.r, grey + terms.g, grey + terms.b}.clamped(256 * kScale - 1);
}

}  // namespace lowlux
