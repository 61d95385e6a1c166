#pragma once

#include "nn/layout/border.h"
#include "nn/weighted/filters.h"

namespace lowlux::nn {

// dst(o, y, x) = bias(o) + the sum of weight(o, i, ky, kx) * tap (kx, ky) of the window at (x, y),
// over the input channels i of o's group; i, ky and kx ascend, and the weights lie in that order.
// `groups` divides both channel counts. The size of `dst` says how many positions there are: of the
// pads only top and left are read. Takes some rows of scratch from the heap (std::bad_alloc).
void convolve(ConstTensor<float> src, const FloatFilters& filters, const Window& window, int groups,
              Outside<float> outside, Tensor<float> dst);
void convolve(ConstTensor<float> src, const WholeFloatFilters& filters, const Window& window,
              int groups, Outside<float> outside, Tensor<float> dst);
void convolve(ConstTensor<u8> src, const ByteFilters& filters, const Window& window, int groups,
              Outside<u8> outside, Tensor<u8> dst);

}  // namespace lowlux::nn
