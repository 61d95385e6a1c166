// How often each value of a byte occurs in a plane.
#pragma once

#include <array>

#include "base/numbers.h"
#include "base/plane.h"

namespace lowlux {

using ByteHistogram = std::array<u32, 256>;

ByteHistogram histogramOf(ConstPlane<u8> plane);

}  // namespace lowlux
