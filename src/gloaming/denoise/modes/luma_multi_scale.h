// Takes coarse noise out of luma: what a guided filter changes at a quarter of the size is enlarged
// and added to the full size, so that fine detail passes.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// `dst` may be `src`, and stays as it was after any failure. kInvalidArgument for a strength not
// above 0, a plane under 8 x 8, or planes that differ in size.
[[nodiscard]] Result LumaDenoiseMultiScale8(MemoryManager* memory, ConstPlane<u8> src,
                                            Plane<u8> dst, float strength);

// Works in 8 bits too: the results are multiples of 4.
[[nodiscard]] Result LumaDenoiseMultiScale10(MemoryManager* memory, ConstPlane<u16> src,
                                             Plane<u16> dst, float strength);

}  // namespace lowlux::gloaming
