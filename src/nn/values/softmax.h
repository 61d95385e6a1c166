// Turns each line of values along an axis into probabilities. `dst` has the shape of `src` and may
// be the same tensor.
#pragma once

#include "nn/tensor.h"
#include "nn/values/exponential.h"

namespace lowlux::nn {

// How a line is summed. Four lanes take its whole groups of four and are then added one by one,
// before or after the rest.
enum class LineSum { kOneByOne, kLanesFirst, kRestFirst };

// e^(x - the line's largest) / the sum of those. The runs of `exponential` are the planes for
// Axis::kChannel and else the rows.
void softmax(ConstTensor<float> src, Axis axis, Exponential exponential, LineSum lineSum,
             Tensor<float> dst);

// powers[d] is proportional to the exponential of a value d steps below its line's largest. The
// result is probability / outputScale + outputZero.
void softmax(ConstTensor<u8> src, Axis axis, std::span<const u16, 256> powers, float outputScale,
             u8 outputZero, Tensor<u8> dst);

}  // namespace lowlux::nn
