#pragma once

#include <cstdlib>

namespace lowlux::test {

// A capture makes thousands of requests for memory, so the suite refuses only a sample of them.
// LOWLUX_REFUSE_EVERY_REQUEST=1 ./run test host  refuses each in turn.
inline long refusalStride(long requests) {
  constexpr long kSample = 16;
  return std::getenv("LOWLUX_REFUSE_EVERY_REQUEST") ? 1 : requests / kSample + 1;
}

}  // namespace lowlux::test
