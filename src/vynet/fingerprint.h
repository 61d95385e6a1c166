#pragma once

#include "base/numbers.h"

namespace lowlux::vynet {

// FNV-1a of some bytes or letters, continued from `hash`.
template <typename Bytes>
constexpr u64 fingerprint(const Bytes& bytes, u64 hash = 0xCBF29CE484222325) {
  for (const auto byte : bytes) hash = (hash ^ static_cast<u8>(byte)) * 0x100000001B3;
  return hash;
}

}  // namespace lowlux::vynet
