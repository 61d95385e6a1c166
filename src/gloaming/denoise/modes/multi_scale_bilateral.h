// Denoising of one plane down a pyramid, with BlockRangeFilterLevel at every level.
#pragma once

#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// Each level has half the strength of the next finer one, but at least 1. The full size takes the
// others' corrections and is itself filtered only with `refineFinest`. `weightMap` has a byte for
// every 4 x 4 samples (see blockFactor), or is {}. `dst` may be `src`, and stays as it was when
// memory runs out. kInvalidArgument for other than 1 to 4 levels, or planes that are empty or
// differ in size. A plane too small for all levels gets fewer.
template <typename T>
[[nodiscard]] Result MultiScaleBilateral(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst,
                                         ConstPlane<u8> weightMap, int strength, bool refineFinest,
                                         int levels);
inline constexpr auto& MultiScaleBilateral8 = MultiScaleBilateral<u8>;
inline constexpr auto& MultiScaleBilateral10 = MultiScaleBilateral<u16>;

// The same with one strength for each level. The first, when above 0, refines the full size.
[[nodiscard]] Result MultiScaleBilateralMainLevels8(MemoryManager* memory, ConstPlane<u8> src,
                                                    Plane<u8> dst, ConstPlane<u8> weightMap,
                                                    std::span<const float> strengths);

}  // namespace lowlux::gloaming
