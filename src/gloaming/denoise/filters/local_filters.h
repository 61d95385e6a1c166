// Small fixed windows on one plane. Source and destination have one size and, unless said
// otherwise, are different planes whose edges repeat.
#pragma once

#include "base/result.h"
#include "gloaming/denoise/sample_depth.h"
#include "kernels/window_sums.h"

namespace lowlux::gloaming {

// The median of nine. In place when `dst` is `src` or has no data.
template <typename T>
void Median3x3Parallel(MemoryManager* memory, Plane<T> src,
                       std::type_identity_t<Plane<T>> dst = {});
inline constexpr auto& Median3x3Parallel8 = Median3x3Parallel<u8>;
inline constexpr auto& Median3x3Parallel10 = Median3x3Parallel<u16>;

// The median of three columns' medians. kInvalidArgument for an empty plane.
template <typename T>
Result SeparableMedian3x3Parallel(ConstPlane<T> src, Plane<T> dst);
inline constexpr auto& SeparableMedian3x3Parallel8 = SeparableMedian3x3Parallel<u8>;
inline constexpr auto& SeparableMedian3x3Parallel10 = SeparableMedian3x3Parallel<u16>;

// The mean of a square of 2 x radius + 1. In 8 bits it rounds; in 10 bits it is cut short, so that
// a flat area comes out one lower.
template <typename T>
void BoxMeanParallel(MemoryManager* memory, ConstPlane<T> src, Plane<T> dst, int radius);
inline constexpr auto& BoxMeanParallel8 = BoxMeanParallel<u8>;
inline constexpr auto& BoxMeanParallel10 = BoxMeanParallel<u16>;

// The sum of such a square, which fits up to a radius of 7.
void BoxSumPlaneParallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u16> sums,
                         int radius = 3);

// [1 2 1] x [1 2 1] / 16 with mirrored edges, on each of `channels` interleaved channels; the
// widths count samples. kInvalidArgument for a null plane or one under 3 x 3 pixels.
Result Filter3x3Parallel(MemoryManager* memory, ConstPlane<u8> src, Plane<u8> dst,
                         int channels = 1);

}  // namespace lowlux::gloaming
