#pragma once

#include <array>

#include "base/numbers.h"

namespace lowlux::gloaming::align {

// Numbers in 0 .. 32767 that look random. Reading them from a table makes every run the same.
template <int kCount>
constexpr std::array<i16, kCount> makeRandomTable(u32 state) {
  std::array<i16, kCount> table{};
  for (i16& value : table) {
    state = state * 214013 + 2531011;
    value = static_cast<i16>((state >> 16) & 0x7fff);
  }
  return table;
}

inline constexpr auto kSampleIndices = makeRandomTable<5000>(1470102266);
inline constexpr auto kRandomPositions = makeRandomTable<8000>(1470105105);

}  // namespace lowlux::gloaming::align
