#pragma once

#include <bit>
#include <cstring>

#include "base/numbers.h"

namespace lowlux {

// Bytes 2x and 2x + 1 of a row, moved as one 16-bit word. A vectorised loop then parts and joins
// them with shifts; indexed one by one they cost it several shuffles.
struct BytePair {
  u16 even;
  u16 odd;
};

static_assert(std::endian::native == std::endian::little);

inline BytePair loadPair(const u8* row, int x) {
  u16 word;
  std::memcpy(&word, row + 2 * x, sizeof word);
  return {static_cast<u16>(word & 0xFF), static_cast<u16>(word >> 8)};
}

// Stays in 16 bits, like the pairs.
inline i16 clampToByte(i16 value) { return std::min<i16>(std::max<i16>(value, 0), 255); }

// Both values must fit a byte.
inline void storePair(u8* row, int x, u16 even, u16 odd) {
  const u16 word = even | odd << 8;
  std::memcpy(row + 2 * x, &word, sizeof word);
}

}  // namespace lowlux
