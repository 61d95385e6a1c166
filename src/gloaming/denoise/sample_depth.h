// The denoisers work on 8-bit samples (u8) and on 10-bit samples in the low bits of a word (u16).
// An operation that takes both is one template; its names ending in 8 and 10 are the two instances.
// Exhausted memory is thrown as std::bad_alloc, and a Result tells only of bad arguments.
#pragma once

#include <algorithm>
#include <type_traits>

#include "base/plane.h"

namespace lowlux::gloaming {

template <typename T>
struct Depth {
  static constexpr int kExtraBits = std::is_same_v<T, u8> ? 0 : 2;
  static constexpr int kTop = (256 << kExtraBits) - 1;
  static constexpr int kWhite = 255 << kExtraBits;  // the 8-bit top at this depth
  static constexpr int kNoChange = 128 << kExtraBits;

  static constexpr T clamp(int value) { return static_cast<T>(std::clamp(value, 0, kTop)); }
};

// The same words, read as signed.
template <typename Word>
auto asSigned(Plane<Word> plane) {
  using Signed = std::make_signed_t<Word>;
  return Plane<Signed>(reinterpret_cast<Signed*>(plane.data), plane.width, plane.height,
                       plane.pitch);
}

// From 10 bits to the nearest of 8.
inline constexpr auto kWordInByte = [](i16 word) { return Depth<u8>::clamp((word + 2) >> 2); };

// A correction is a signed change, kept in the samples' own type around Depth::kNoChange.
template <typename T>
inline constexpr auto kCorrectionOf =
    [](T changed, T original) { return Depth<T>::clamp(changed - original + Depth<T>::kNoChange); };
template <typename T>
inline constexpr auto kCorrected = [](T sample, T correction) {
  return Depth<T>::clamp(sample + correction - Depth<T>::kNoChange);
};

}  // namespace lowlux::gloaming
