#pragma once

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// A high-pass plane that follows the picture's structure: second derivatives in eight directions,
// each smoothed along the line across it, and averaged in favour of the calm lines. All 0 for a
// plane under 5 x 5. Takes 16 bytes a pixel while it runs.
template <typename T>
[[nodiscard]] Result DirectionalDetail(MemoryManager* memory, ConstPlane<T> src, Plane<i16> detail);
inline constexpr auto& DirectionalDetail8 = DirectionalDetail<u8>;
inline constexpr auto& DirectionalDetail10 = DirectionalDetail<u16>;
inline constexpr auto& DirectionalDetail10B = DirectionalDetail10;

}  // namespace lowlux::gloaming
