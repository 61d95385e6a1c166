// Working memory that a caller lends. It may start at any address.
#pragma once

#include <cassert>
#include <span>

#include "base/numbers.h"
#include "toolkit/status.h"

namespace lowlux::toolkit {

using Scratch = std::span<u8>;

// Integers that may lie anywhere in an array of bytes.
typedef u16 LooseU16 __attribute__((aligned(1), may_alias));
typedef u32 LooseU32 __attribute__((aligned(1), may_alias));
typedef i32 LooseI32 __attribute__((aligned(1), may_alias));

constexpr ImgStatus checkScratch(Scratch scratch, i64 bytes) {
  if (!scratch.data()) return ImgErrNull;
  return std::ssize(scratch) >= bytes ? ImgOk : ImgErrUnsupported;
}

// Takes an array off the front of the scratch.
inline u8* takeBytes(Scratch& scratch, i64 count) {
  assert(count <= std::ssize(scratch));
  u8* const taken = scratch.data();
  scratch = scratch.subspan(count);
  return taken;
}
inline LooseU16* takeU16(Scratch& scratch, i64 count) {
  return reinterpret_cast<LooseU16*>(takeBytes(scratch, 2 * count));
}
inline LooseU32* takeU32(Scratch& scratch, i64 count) {
  return reinterpret_cast<LooseU32*>(takeBytes(scratch, 4 * count));
}
inline LooseI32* takeI32(Scratch& scratch, i64 count) {
  return reinterpret_cast<LooseI32*>(takeBytes(scratch, 4 * count));
}

}  // namespace lowlux::toolkit
