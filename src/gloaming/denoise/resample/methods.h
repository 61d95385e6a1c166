// Other ways to halve and to double a plane than those of two_times.h, and the choice among them by
// number. Words are read as signed.
#pragma once

#include <array>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// What halves bytes, and what doubles them. An unknown method does nothing.
enum class ResampleMethod {
  kBox = 0,       // Downsample2xBox8, Upsample2xBilinear8
  kBinomial = 1,  // Downsample2xParallel8, Upsample2xParallel
  kGauss = 2,     // Downsample2xGauss8, Upsample2xGauss8
  kFilter = 3,    // Filter3x3Down8, Upsample2xZeroFill8
};

Result MultiScaleDownPass(ConstPlane<u8> src, Plane<u8> dst, ResampleMethod method);
// Also: MultiScaleLevelDriver.
Result MultiScaleDownPass10(ConstPlane<u16> src, Plane<u16> dst, ResampleMethod method);
void MultiScaleUpPass(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine,
                      ResampleMethod method);

// The mean of every 2 x 2 samples. `dst` is at most half as wide as `src`.
void Downsample2xBox8(ConstPlane<u8> src, Plane<u8> dst);
void Downsample2xBox10(ConstPlane<u16> src, Plane<u16> dst);

// [1 4 6 4 1] x [1 4 6 4 1] at every second sample; beyond half of `src`, columns repeat. Bytes
// round once and repeat their edges; words truncate after each direction and fold their edges back.
// kInvalidArgument for a null plane or a source under 2 x 2.
Result Downsample2xGauss8(ConstPlane<u8> src, Plane<u8> dst);
Result Downsample2xGauss10(ConstPlane<u16> src, Plane<u16> dst);

// Row by row. Sums are divided by `divisor` and rounded, or for 0 by 256 and truncated.
struct Filter3x3Weights {
  std::array<i16, 9> weights;
  int divisor;
};

// At every second sample, and at most the depth's top. Here and below, the outermost rows and
// columns of `dst` copy their inner neighbours.
void Filter3x3Down8(ConstPlane<u8> src, Plane<u8> dst, Filter3x3Weights filter);
void Filter3x3Down10(ConstPlane<u16> src, Plane<u16> dst, Filter3x3Weights filter);
void Filter3x3DownRows8To10(ConstPlane<u8> src, Plane<u16> dst, Filter3x3Weights filter);

// At every sample, into another plane. Results that do not fit wrap.
void Filter3x3Same8(ConstPlane<u8> src, Plane<u8> dst, Filter3x3Weights filter);
void Filter3x3Same10(ConstPlane<u16> src, Plane<u16> dst, Filter3x3Weights filter);

// With weights of 3 to 1, each coarse sample in the middle of four fine ones.
void Upsample2xBilinear8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine);

// The counterpart of Downsample2xGauss8. An odd last row or column copies its neighbour.
void Upsample2xGauss8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine);

// Puts the coarse samples on the even columns of the even ones among `rows`, 0 everywhere else, and
// filters that into all of `fine`.
void Upsample2xZeroFill8(MemoryManager* memory, ConstPlane<u8> coarse, Plane<u8> fine,
                         Filter3x3Weights filter, Range rows);
void Upsample2xZeroFill10To8(MemoryManager* memory, ConstPlane<u16> coarse, Plane<u8> fine,
                             Filter3x3Weights filter, Range rows);
void Upsample2xZeroFill10(MemoryManager* memory, ConstPlane<u16> coarse, Plane<u16> fine,
                          Filter3x3Weights filter, Range rows);

}  // namespace lowlux::gloaming
