// Halving and doubling of one plane whose edges repeat: the steps of the multi-scale denoisers.
#pragma once

#include "base/plane_ops.h"

namespace lowlux::gloaming {

// Memory is the limit of a copy, so it stays on the calling thread.
inline constexpr auto& ParallelPlaneCopy = copyPlane<u8>;
inline constexpr auto& ParallelPlaneCopy16 = copyPlane<u16>;

// Some rows of [1 2 1] x [1 2 1] at every second sample; 10-bit results stop at 1020. `dst` has at
// most half the size of `src`, rounded up.
template <typename T>
void Downsample2xKernel(ConstPlane<T> src, Plane<T> dst, Range rows);
inline constexpr auto& Downsample2xKernel8 = Downsample2xKernel<u8>;
inline constexpr auto& Downsample2xKernel10 = Downsample2xKernel<u16>;

template <typename T>
void Downsample2xParallel(ConstPlane<T> src, Plane<T> dst);
inline constexpr auto& Downsample2xParallel8 = Downsample2xParallel<u8>;
inline constexpr auto& Downsample2xParallel10 = Downsample2xParallel<u16>;

// Doubling by midpoints (see enlargeByMidpoints), as far as it belongs to some rows of `coarse`:
// each one's own fine row and the one above it, and with the last one all that remain. Words are
// read as signed, and the first fine row keeps them within -128 to 1020.
template <typename T>
void Upsample2xKernel(ConstPlane<T> coarse, Plane<T> fine, Range coarseRows);
inline constexpr auto& Upsample2xKernel8 = Upsample2xKernel<u8>;
inline constexpr auto& Upsample2xKernel10 = Upsample2xKernel<u16>;

template <typename T>
void Upsample2xParallel(ConstPlane<T> coarse, Plane<T> fine);

}  // namespace lowlux::gloaming
