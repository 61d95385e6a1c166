// Sharpening that leaves the noise as it is: the fine detail is denoised along the picture's
// structure before it is added. A null plane is kInvalidArgument; a gain below 1 does nothing.
#pragma once

#include "gloaming/denoise/modes/detail_boost.h"
#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// Adds the detail of `src` to the picture in `dst`.
template <typename T>
[[nodiscard]] Result DetailTransfer(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst,
                                    LevelBoost boost);
inline constexpr auto& DetailTransfer8 = DetailTransfer<u8>;
inline constexpr auto& DetailTransfer10 = DetailTransfer<u16>;
inline constexpr auto& DetailTransfer10B = DetailTransfer10;

// Adds a picture's detail to itself.
template <typename T>
[[nodiscard]] Result DetailSharpen(MemoryManager* memory, Plane<T> image, LevelBoost boost) {
  return DetailTransfer<T>(memory, image, image, boost);
}
inline constexpr auto& DetailSharpen8 = DetailSharpen<u8>;
inline constexpr auto& DetailSharpen10 = DetailSharpen<u16>;
inline constexpr auto& DetailSharpen10B = DetailSharpen10;

}  // namespace lowlux::gloaming
