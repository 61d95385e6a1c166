// The orthonormal DCT-II of 16 points and its inverse.
#pragma once

#include <array>

namespace lowlux {

inline constexpr int kDctSize = 16;

using DctLine = std::array<float, kDctSize>;
using DctBlock = std::array<DctLine, kDctSize>;

// Both directions of a block. `out` may be `block`.
void dct16x16Forward(const DctBlock& block, DctBlock& out);
void dct16x16Inverse(const DctBlock& block, DctBlock& out);

namespace dct_detail {

// Entry N / 2 + i is 1 / (2 cos((2 i + 1) pi / (2 N))), for N = 2, 4, 8 and 16.
inline constexpr DctLine kHalfSecants{
    0,           0.707106781f, 0.5411961f,   1.30656296f,  0.509795579f, 0.601344887f, 0.899976223f,
    2.56291545f, 0.502419286f, 0.522498615f, 0.566944035f, 0.646821783f, 0.788154623f, 1.06067769f,
    1.7224471f,  5.10114862f};

constexpr float scaleOf(int frequency) { return frequency == 0 ? 0.25f : 0.353553391f; }

// X[k] = sum of x[n] cos((2 n + 1) k pi / (2 N)), by two transforms of half the length.
template <std::size_t N>
[[gnu::always_inline]] inline std::array<float, N> analyse(const std::array<float, N>& x) {
  if constexpr (N == 1) {
    return x;
  } else {
    std::array<float, N / 2> even, odd;
#pragma GCC unroll 8
    for (std::size_t i = 0; i < N / 2; ++i) {
      even[i] = x[i] + x[N - 1 - i];
      odd[i] = (x[i] - x[N - 1 - i]) * kHalfSecants[N / 2 + i];
    }
    even = analyse(even);
    odd = analyse(odd);
    std::array<float, N> spectrum;
#pragma GCC unroll 8
    for (std::size_t k = 0; k < N / 2; ++k) {
      spectrum[2 * k] = even[k];
      spectrum[2 * k + 1] = k + 1 < N / 2 ? odd[k] + odd[k + 1] : odd[k];
    }
    return spectrum;
  }
}

// The transpose of analyse: the same butterflies, walked backwards.
template <std::size_t N>
[[gnu::always_inline]] inline std::array<float, N> synthesise(
    const std::array<float, N>& spectrum) {
  if constexpr (N == 1) {
    return spectrum;
  } else {
    std::array<float, N / 2> even, odd;
#pragma GCC unroll 8
    for (std::size_t k = 0; k < N / 2; ++k) {
      even[k] = spectrum[2 * k];
      odd[k] = k > 0 ? spectrum[2 * k + 1] + spectrum[2 * k - 1] : spectrum[1];
    }
    even = synthesise(even);
    odd = synthesise(odd);
    std::array<float, N> x;
#pragma GCC unroll 8
    for (std::size_t i = 0; i < N / 2; ++i) {
      const float difference = odd[i] * kHalfSecants[N / 2 + i];
      x[i] = even[i] + difference;
      x[N - 1 - i] = even[i] - difference;
    }
    return x;
  }
}

[[gnu::always_inline]] inline DctLine scaled(DctLine spectrum) {
#pragma GCC unroll 16
  for (int k = 0; k < kDctSize; ++k) spectrum[k] *= scaleOf(k);
  return spectrum;
}

}  // namespace dct_detail

// One line. Both unfold into straight code, so a loop over many lines vectorises across them.
[[gnu::always_inline]] inline DctLine dctForward(const DctLine& samples) {
  return dct_detail::scaled(dct_detail::analyse(samples));
}
[[gnu::always_inline]] inline DctLine dctInverse(const DctLine& spectrum) {
  return dct_detail::synthesise(dct_detail::scaled(spectrum));
}

}  // namespace lowlux
