// Maxima and sums over windows, channel by channel. The size of `dst` says how many positions there
// are: of the pads only top and left are read, and windows may leave the plane on any side. The
// windowed forms take some rows of scratch from the heap (std::bad_alloc).
#pragma once

#include "nn/layout/border.h"

namespace lowlux::nn {

// With this a maximum sees only the part of its window that lies inside. For a sum, {} does that.
template <typename T>
inline constexpr Outside<T> kNeverLargest{Border::kConstant, std::numeric_limits<T>::lowest()};

void maxPool(ConstTensor<float> src, const Window& window, Outside<float> outside,
             Tensor<float> dst);
void maxPool(ConstTensor<u8> src, const Window& window, Outside<u8> outside, Tensor<u8> dst);

// Adds row by row, from left to right. What to divide by is the caller's rule.
void sumPool(ConstTensor<float> src, const Window& window, Outside<float> outside,
             Tensor<float> dst);
void sumPool(ConstTensor<u8> src, const Window& window, Outside<u8> outside, Tensor<i64> dst);

// dst(c, 0, 0) = the largest value of plane c.
void globalMaximum(ConstTensor<float> src, Tensor<float> dst);
void globalMaximum(ConstTensor<u8> src, Tensor<u8> dst);

enum class SumOrder {
  kOneByOne,
  kFourLanes,  // over the whole blocks of eight; then ((0 + 1) + 2) + 3, and the rest one by one
};

// dst(c, 0, 0) = the mean of plane c. Float planes have no gaps between rows; bytes are rounded.
void globalAverage(ConstTensor<float> src, SumOrder order, Tensor<float> dst);
void globalAverage(ConstTensor<u8> src, Tensor<u8> dst);

}  // namespace lowlux::nn
