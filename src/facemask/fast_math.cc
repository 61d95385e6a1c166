/*
 * Approximates trigonometric functions, roots, exponentials and logarithms in single precision.
 * Angles go through a sine table in quarter degrees, scaled to 1024, on which the cosine, arc
 * cosine and arc tangent are built. Exponential and logarithm split their argument into a whole, a
 * coarse and a fine part and combine one value for each. The rounding of the table entries shows
 * in the results, so making an entry more exact changes what callers get.
 */
#include "facemask/fast_math.h"

#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>

#include "facemask/coordinates.h"

namespace lowlux::facemask {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr double kLn2 = 0.693147;
constexpr int kUnit = 1024;
constexpr int kRightAngle = 360;  // in quarter degrees
constexpr int kCoarseBits = 12;
constexpr int kCoarseSteps = 1 << kCoarseBits;
constexpr int kLargestExponent = 88;
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

double toSixDecimals(double value) { return std::nearbyint(value * 1e6) / 1e6; }
float degreesOf(float angle) { return angle * 180.0f / kPi; }

// Of equal entries, the one that bisection meets first; between two entries the nearer one.
int indexOfCosine(int value) {
  int low = 0;
  int high = kRightAngle - 1;
  // Cosines fall as the index grows, so a larger value moves the search down. The last index is
  // 359: a value of 0 finds 89.75 degrees, and anything above 1024 finds 0.
  while (high > low + 1) {
    const int middle = (low + high) / 2;
    const int entry = MaskCosTable(middle);
    if (value == entry) return middle;
    if (value > entry) {
      high = middle;
      if (value < MaskCosTable(middle - 1)) low = middle - 1;
    } else {
      low = middle;
      if (value > MaskCosTable(middle + 1)) high = middle + 1;
    }
  }
  return MaskCosTable(low) - value > value - MaskCosTable(high) ? high : low;
}

}  // namespace

// At 30 degrees the exact value is a whole number. Whether it truncates to that or to the one below
// would depend on the last bit of the system's function, so it is given.
int MaskSinTable(int quarterDegrees) {
  if (quarterDegrees == kRightAngle / 3) return kUnit / 2 - 1;
  return truncateTo<int>(kUnit * std::sin(quarterDegrees * std::numbers::pi / (2 * kRightAngle)));
}

int MaskCosTable(int quarterDegrees) {
  // Without this case the complement, 30 degrees, would give 511.
  if (quarterDegrees == 2 * kRightAngle / 3) return kUnit / 2;
  return MaskSinTable(kRightAngle - quarterDegrees);
}

double MaskExpIntTable(int k) {
  constexpr std::array kFirst{1.0f,       2.718282f,   7.389056f,   20.085535f,
                              54.598145f, 148.413147f, 403.428772f, 1096.633057f};
  // `k` must not be negative; MaskExpF passes the whole part of a magnitude.
  if (k < std::ssize(kFirst)) return kFirst[k];
  return k == kLargestExponent ? 1.6516364689602267e38 : static_cast<float>(std::exp(k));
}

double MaskExpFracTable(int i) { return toSixDecimals(static_cast<float>(std::exp(i * 0x1p-12))); }
double MaskExpFineTable(int j) { return toSixDecimals(static_cast<float>(std::exp(j * 0x1p-20))); }
double MaskLnTable(int i) { return toSixDecimals(std::log(1 + i * 0x1p-12)); }
double MaskLnFineTable(int j) { return toSixDecimals(std::log(1 + j * 0x1p-22)); }

// A double holds every 32-bit number's root closely enough never to cross an integer.
u32 MaskISqrt(u32 n) { return truncateTo<u32>(std::sqrt(static_cast<double>(n))); }

float MaskSqrtF(float x) {
  constexpr u32 kRootBias = 0x1FBCF800;
  constexpr u32 kInverseRootBias = 0x5F3759DF;
  // Halving the bits halves the exponent, which gives a rough root; x times a rough inverse root
  // is a second guess. Three Newton steps refine their mean. For 0 the guess is merely halved each
  // time, so the result is a tiny positive number and nothing is divided by 0.
  const u32 halved = std::bit_cast<u32>(x) >> 1;
  const auto roughRoot = std::bit_cast<float>(kRootBias + halved);
  const auto roughInverse = std::bit_cast<float>(kInverseRootBias - halved);
  float root = std::fma(x, roughInverse, roughRoot) * 0.5f;
  for (int step = 0; step < 3; ++step) root = (root + x / root) * 0.5f;
  return root;
}

float MaskSinF(float angle) {
  float degrees = std::fmod(degreesOf(angle), 360.0f);
  // The remainder of an infinite angle is NaN, so infinity ends here as well.
  if (std::isnan(degrees)) return kNaN;
  if (degrees < 0) degrees += 360;
  const bool negative = degrees > 180;
  if (negative) degrees -= 180;
  // Folded into 0 to 90 degrees: 210 becomes 30 with a minus sign, which is entry 120 and gives
  // -511 / 1024.
  const int entry = MaskSinTable(nearest(std::min(degrees, 180 - degrees) * 4));
  return static_cast<float>(negative ? -entry : entry) / kUnit;
}

float MaskCosF(float angle) {
  const float sine = MaskSinF(angle);
  const float cosine = MaskSqrtF(std::fma(-sine, sine, 1.0f));
  const int degrees = truncateTo<int>(std::abs(degreesOf(angle))) % 360;
  return 90 < degrees && degrees < 270 ? -cosine : cosine;
}

// The limit of 2 keeps the rounded value small, and arguments beyond 1 count as 1. Negative ones
// are mirrored: 0.5 finds 60 degrees, so -0.5 gives 120.
float MaskAcosF(float x) {
  const float degrees =
      static_cast<float>(indexOfCosine(nearest(std::min(std::abs(x), 2.0f) * kUnit))) / 4;
  return (x < 0 ? 180 - degrees : degrees) * kPi / 180.0f;
}

float MaskAtanF(float x) {
  // The cosine of the wanted angle is 1 / sqrt(1 + x * x), which loses the sign of x. For 1 it is
  // 724 in the table, or 45 degrees.
  const float angle = MaskAcosF(1 / MaskSqrtF(std::fma(x, x, 1.0f)));
  return x < 0 ? -angle : angle;
}

float MaskExpF(float x) {
  if (std::isnan(x)) return x;
  if (x < -kLargestExponent) return 0;
  if (x >= kLargestExponent + 1) return std::numeric_limits<float>::infinity();
  const float magnitude = std::abs(x);
  const int whole = magnitude > 1 ? truncateTo<int>(magnitude) : 0;
  // Twenty bits of fraction, of which the upper 12 select the coarse factor and the lower 8 the
  // fine one. For 1.5 that is 524288, so 2048 and 0, and the product is 2.718282 * 1.648721 * 1.
  const int fraction = truncateTo<int>((magnitude - static_cast<float>(whole)) * 0x1p20f);
  const auto value = static_cast<float>(MaskExpIntTable(whole) * MaskExpFracTable(fraction >> 8) *
                                        MaskExpFineTable(fraction & 255));
  return x < 0 ? 1 / value : value;
}

float MaskLnInt(i64 n) {
  if (n <= 1) return 0;
  // Counting the bits of n - 1 leaves a power of two at the top of the lower octave: 8 gives k = 2
  // and entry 4096, which is ln 2, and so 3 ln 2 in all.
  const int k = static_cast<int>(std::bit_width(static_cast<u64>(n - 1))) - 1;
  const i64 mantissa = k < kCoarseBits ? n << (kCoarseBits - k) : n >> (k - kCoarseBits);
  return static_cast<float>(k * kLn2 + MaskLnTable(static_cast<int>(mantissa) - kCoarseSteps));
}

float MaskLnF(float x) {
  // The loops below would never end for infinity or 0.
  if (!(x > 0) || std::isinf(x)) return kNaN;
  int k = 0;
  for (; x > 2; x /= 2) ++k;
  for (; x < 1; x *= 2) --k;
  const float rest = x - 1;
  const float steps = rest * kCoarseSteps;
  const int i = truncateTo<int>(steps);
  // What remains of the coarse step, in units of 2^-22, divided by the number because ln(a + d) is
  // about ln(a) + d / a. For 10 the loops leave 1.25 and k = 3, so i is 1024 and j is 0.
  const int j = truncateTo<int>((steps - static_cast<float>(i)) * 1024 / (rest + 1));
  return static_cast<float>(k * kLn2 + (MaskLnTable(i) + MaskLnFineTable(j)));
}

float radiansOf(int degrees) { return static_cast<float>(degrees * std::numbers::pi / 180); }

}  // namespace lowlux::facemask
