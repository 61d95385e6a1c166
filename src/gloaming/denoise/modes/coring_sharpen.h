// Sharpening that spares noise and edges: a sample moves away from its smoothed self, hardly at
// all when it is near to it, and by a limited amount when it is far.
#pragma once

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// Differences count in 8-bit levels at either depth.
struct Coring {
  int gain;    // 128 doubles a difference
  int window;  // three times the radius of the mean
  int sigma;   // differences well below it get no gain
  int cap;     // the most that is added
};

// Against a box mean. `weights`, unless {}, scales each sample's change by w / 256. kUnsupported
// when `dst` is null or is `src`.
template <typename T>
[[nodiscard]] Result LumaCoringSharpen(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst,
                                       Coring coring, ConstPlane<u8> weights);
inline constexpr auto& LumaCoringSharpen8 = LumaCoringSharpen<u8>;
inline constexpr auto& LumaCoringSharpen10 = LumaCoringSharpen<u16>;

// In place against the median, adding the median's own detail too. Mode 2 takes that from a wider
// window and has three fixed gains; any other mode is mode 1. kInvalidArgument for an empty plane.
template <typename T>
[[nodiscard]] Result LumaMedianBoxSharpen(MemoryManager* memory, Plane<T> luma, int mode,
                                          int strength);
inline constexpr auto& LumaMedianBoxSharpen8 = LumaMedianBoxSharpen<u8>;
inline constexpr auto& LumaMedianBoxSharpen10 = LumaMedianBoxSharpen<u16>;

}  // namespace lowlux::gloaming
