#pragma once

#include "base/numbers.h"

namespace lowlux::drova {

// What a net was trained with. It decides how pooling rounds its size, how the weights of a
// deconvolution lie, and which layers may run out of place.
inline constexpr i32 DROVA_FRAMEWORK_11 = 0x11;
inline constexpr i32 DROVA_FRAMEWORK_AA = 0xAA;
inline constexpr i32 DROVA_FRAMEWORK_BB = 0xBB;

}  // namespace lowlux::drova
