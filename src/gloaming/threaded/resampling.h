// Between a plane and its copy reduced by 2 or by 4. The smaller size is rounded down; toward the
// larger, edges repeat.
#pragma once

#include "gloaming/threaded/stage.h"

namespace lowlux::gloaming {

// [1 2 1] x [1 2 1] at every second sample, with no upper limit. For u8, u16 and i16.
template <typename T>
void Downsample2xThreaded(ConstPlane<T> src, Plane<T> dst);
inline constexpr auto& Downsample2xThreaded8 = Downsample2xThreaded<u8>;

// The rounded mean of each block.
template <typename T>
void Downscale4x4Threaded(ConstPlane<T> src, Plane<T> dst);
inline constexpr auto& Downscale4x4Threaded8 = Downscale4x4Threaded<u8>;
inline constexpr auto& Downscale4x4Threaded16 = Downscale4x4Threaded<i16>;
inline constexpr auto& Downscale4x4ThreadedU16 = Downscale4x4Threaded<u16>;

// By midpoints; see enlargeByMidpoints.
void Upsample2xThreaded10(ConstPlane<i16> src, Plane<i16> dst);

// Bilinear. Column 4 x + 2 lies at x + 1/8 of the source, but row 4 y at y + 1/8.
void Upsample4xParallel10(ConstPlane<i16> src, Plane<i16> dst);

}  // namespace lowlux::gloaming
