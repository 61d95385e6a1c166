#pragma once

#include <algorithm>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>

namespace lowlux {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;

// The one way from floating point to integers: truncates toward zero, saturates, NaN gives 0.
// A plain cast differs between processors outside the integer's range. Vectorises.
template <std::integral Int, std::floating_point Float>
constexpr Int truncateTo(Float value) {
  using Limits = std::numeric_limits<Int>;
  constexpr Float kLowest = static_cast<Float>(Limits::min());
  constexpr Float kHighest = static_cast<Float>(Limits::max());
  if constexpr (std::is_signed_v<Int>) value = value == value ? value : 0;
  value = value > kLowest ? value : kLowest;
  if constexpr (Limits::digits <= std::numeric_limits<Float>::digits) {
    return static_cast<Int>(value < kHighest ? value : kHighest);
  } else {  // kHighest was rounded up, out of the range.
    return value < kHighest ? static_cast<Int>(value) : Limits::max();
  }
}

// Adds a half with the value's sign, in the value's own precision, then truncates.
template <std::integral Int, std::floating_point Float>
constexpr Int roundTo(Float value) {
  return truncateTo<Int>(value + (value > 0 ? Float(0.5) : Float(-0.5)));
}

// Narrows an integer, clamping it to the narrower type's range.
template <std::integral Narrow, std::signed_integral Wide>
requires(std::numeric_limits<Narrow>::digits <= std::numeric_limits<Wide>::digits) constexpr Narrow
    clampTo(Wide value) {
  using Limits = std::numeric_limits<Narrow>;
  return static_cast<Narrow>(std::min<Wide>(std::max<Wide>(value, Limits::min()), Limits::max()));
}

// In a form that stays in byte lanes when a loop is vectorised.
constexpr u8 absoluteDifference(u8 a, u8 b) { return std::max(a, b) - std::min(a, b); }

// For values >= 0 and steps > 0.
template <std::integral T>
constexpr T ceilDiv(T value, std::type_identity_t<T> step) {
  return value / step + (value % step != 0);
}
template <std::integral T>
constexpr T roundUp(T value, std::type_identity_t<T> step) {
  return ceilDiv(value, step) * step;
}
template <std::integral T>
constexpr T roundDown(T value, std::type_identity_t<T> step) {
  return value / step * step;
}

}  // namespace lowlux
