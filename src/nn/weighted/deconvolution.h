#pragma once

#include "nn/tensor.h"
#include "nn/weighted/filters.h"
#include "nn/windows/window.h"

namespace lowlux::nn {

// How the kernels of one group follow each other.
enum class WeightOrder {
  kOutputFirst,  // [output channel][input channel][ky][kx]
  kInputFirst,   // [input channel][output channel][ky][kx]
};

// The transposed convolution: src(i, y, x) * weight(o, i, ky, kx) is added to tap (kx, ky) of the
// window at (x, y) in plane o of `dst`, which starts at bias(o); i, ky and kx ascend. What falls
// outside `dst` is dropped, so the top and left pads are cut off the full result. `groups` divides
// both channel counts. Takes a row of scratch from the heap (std::bad_alloc).
void deconvolve(ConstTensor<float> src, const FloatFilters& filters, WeightOrder order,
                const Window& window, int groups, Tensor<float> dst);
void deconvolve(ConstTensor<u8> src, const ByteFilters& filters, WeightOrder order,
                const Window& window, int groups, Tensor<u8> dst);

// The kernels of a layer: so many inputs and outputs in each group, so many taps in each kernel.
struct KernelCounts {
  int groups = 1;
  int outputs = 0;
  int inputs = 0;
  i64 taps = 0;

  // Where the kernel from input i to output o of group g starts.
  constexpr i64 offset(WeightOrder order, i64 g, i64 o, i64 i) const {
    const i64 inGroup = order == WeightOrder::kOutputFirst ? o * inputs + i : i * outputs + o;
    return (g * outputs * inputs + inGroup) * taps;
  }
};

// Copies weights of the given order into WeightOrder::kOutputFirst.
template <typename T>
void reorderWeights(const T* src, WeightOrder order, const KernelCounts& counts, T* dst) {
  for (int g = 0; g < counts.groups; ++g) {
    for (int o = 0; o < counts.outputs; ++o) {
      for (int i = 0; i < counts.inputs; ++i) {
        dst = std::copy_n(src + counts.offset(order, g, o, i), counts.taps, dst);
      }
    }
  }
}

}  // namespace lowlux::nn
