#pragma once

#include <new>

#include "lowlux.h"

namespace lowlux {

// Not an enumeration: the codes of the engines pass through to the caller unchanged.
using Result = int;

inline constexpr Result kOk = CRV_LX_OK;
inline constexpr Result kInvalidArgument = CRV_LX_INVALID_ARGUMENT;
inline constexpr Result kUnsupported = CRV_LX_UNSUPPORTED;
inline constexpr Result kOutOfMemory = CRV_LX_OUT_OF_MEMORY;

// An engine's front door: inside, exhausted memory is thrown; outside, it is a result.
template <typename Operation>
[[nodiscard]] Result reportingOutOfMemory(Operation&& operation) {
  try {
    return operation();
  } catch (const std::bad_alloc&) {
    return kOutOfMemory;
  }
}

}  // namespace lowlux
