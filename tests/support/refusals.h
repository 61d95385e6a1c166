#pragma once

#include <cstdlib>

namespace lowlux::test {

// LOWLUX_THOROUGH=1 ./run test host  makes the tests that take samples take all, or many more.
inline bool isThorough() { return std::getenv("LOWLUX_THOROUGH"); }

// A capture makes thousands of requests for memory, so the suite refuses only a sample of them.
inline long refusalStride(long requests) {
  constexpr long kSample = 16;
  return isThorough() ? 1 : requests / kSample + 1;
}

}  // namespace lowlux::test
