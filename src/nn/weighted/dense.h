// Layers in which a weight meets one input value only. Float planes have no gaps between rows.
#pragma once

#include "nn/tensor.h"
#include "nn/weighted/filters.h"

namespace lowlux::nn {

// How the products of a float dot product are added, which decides its last bits. The lanes take
// each plane's whole blocks of eight; the other products go to the bias one by one.
enum class DotOrder {
  kOneByOne,
  kFourLanes,       // the lanes join as (0 + 2) + (1 + 3)
  kEightFusedLanes  // with fused multiply-adds; lanes i and i + 4 join, then (0 + 1) + (2 + 3)
};

// Value o of `dst` = bias(o) + row o of the weights times all of `src`, the values of both counted
// by channel, row and column.
void dense(ConstTensor<float> src, const FloatFilters& filters, DotOrder order, Tensor<float> dst);
void dense(ConstTensor<u8> src, const ByteFilters& filters, Tensor<u8> dst);

// dst(c, 0, 0) = plane c times its own weights, one by one, and the bias last.
void dotPlanes(ConstTensor<float> src, const FloatFilters& filters, Tensor<float> dst);

}  // namespace lowlux::nn
