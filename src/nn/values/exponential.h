// An exponential and a logarithm of our own, which give the same bits on every processor. They take
// one value and have no branches, so that loops over them vectorise: by four, hence the names.
#pragma once

#include <bit>
#include <cmath>

#include "base/numbers.h"

namespace lowlux::nn {

// ln 2 in two parts, of which the first has so few bits that its multiples are exact.
inline constexpr float kLn2High = 0.693359375f;
inline constexpr float kLn2Low = -2.12194440e-4f;

// e^x, with x clamped to +-88.376. Gives 0 from -88 down.
inline float exp4(float x) {
  constexpr float kLimit = 88.3762589f;
  constexpr float kLog2OfE = 1.44269504f;
  constexpr float kPolynomial[] = {1.9875691500e-4f, 1.3981999507e-3f, 8.3334519073e-3f,
                                   4.1665795894e-2f, 1.6666665459e-1f, 0.5f};
  x = std::max(std::min(x, kLimit), -kLimit);
  const i32 twos = truncateTo<i32>(std::floor(x * kLog2OfE + 0.5f));
  x = (x - twos * kLn2High) - twos * kLn2Low;
  float y = 0;
  for (const float coefficient : kPolynomial) y = x * y + coefficient;
  y = (x + (x * x) * y) + 1;
  return y * std::bit_cast<float>((twos + 127) << 23);
}

// ln x. For x <= 0 it is the NaN with all bits set.
inline float log4(float x) {
  constexpr float kRootOfHalf = 0.707106781f;
  constexpr float kPolynomial[] = {7.0376836292e-2f,  -1.1514610310e-1f, 1.1676998740e-1f,
                                   -1.2420140846e-1f, 1.4249322787e-1f,  -1.6668057665e-1f,
                                   2.0000714765e-1f,  -2.4999993993e-1f, 3.3333331174e-1f};
  const i32 bits = std::bit_cast<i32>(x);
  const float mantissa = std::bit_cast<float>((bits & 0x007FFFFF) | 0x3F000000);  // 0.5 .. 1
  const bool small = mantissa < kRootOfHalf;
  const float twos = static_cast<float>((bits >> 23) - 126 - small);
  const float t = (mantissa - 1) + (small ? mantissa : 0);
  float y = 0;
  for (const float coefficient : kPolynomial) y = t * (y + coefficient);
  y = (twos * kLn2Low + (t * t) * y) - (t * t) * 0.5f;
  return x <= 0 ? std::bit_cast<float>(~u32{0}) : twos * kLn2High + (t + y);
}

inline float pow4(float base, float power) { return exp4(power * log4(base)); }

// The C library's, evaluated in double and rounded once.
inline float expExact(float x) { return static_cast<float>(std::exp(double{x})); }

// Which values of a run go through exp4. The others are evaluated in double.
enum class Exponential { kExact, kPolynomialInFours, kPolynomial };

// How many values at the start of a run go through exp4.
constexpr int polynomialCount(Exponential exponential, int run) {
  if (exponential == Exponential::kExact) return 0;
  return exponential == Exponential::kPolynomial ? run : roundDown(run, 4);
}

}  // namespace lowlux::nn
