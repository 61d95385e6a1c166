/*
 * Computes each output row by gathering what reaches it, instead of scattering each input value
 * over the output. For every output channel and row the sums start at the bias, each input plane
 * of the group adds its share, and only then are the sums turned into output values. One row of
 * scratch is enough for this.
 */
#include "nn/weighted/deconvolution.h"

#include <vector>

namespace lowlux::nn {
namespace {

// Adds to output row y what one input plane sends there through the kernel that starts at `kernel`.
template <typename Filters>
void addPlaneToRow(ConstPlane<typename Filters::Value> src, const Filters& filters, i64 kernel,
                   const Window& window, int y, std::span<typename Filters::Sum> sums) {
  const auto [strideX, strideY] = window.stride;
  for (i64 ky = 0; ky < window.kernel.height; ++ky) {
    // The input row whose window puts kernel row ky on output row y, times the stride. With stride
    // 2, top pad 1 and no dilation, output row 2 gets nothing from ky = 0 (3 is odd) and input row
    // 1 from ky = 1. The sign is tested first because -2 % 2 is 0 too.
    const i64 windowTop = i64{y} + window.pads.top - ky * window.dilation.height;
    if (windowTop < 0 || windowTop % strideY != 0 || windowTop / strideY >= src.height) continue;
    const auto* inputs = src.row(windowTop / strideY);
    for (i64 kx = 0; kx < window.kernel.width; ++kx) {
      const auto weight = filters.weight(kernel + ky * window.kernel.width + kx);
      const i64 first = kx * window.dilation.width - window.pads.left;
      // Clips once for the whole row, so the loop needs no test. With first = -1, stride 2, three
      // inputs and four sums, the targets are -1, 1 and 3, and x runs from 1 to 2.
      const Range inside = stepsInside(first, strideX, src.width, sums.size());
      for (i64 x = inside.begin; x < inside.end; ++x) {
        sums[first + x * strideX] += weight * filters.input(inputs[x]);
      }
    }
  }
}

template <typename Filters, typename Value>
void deconvolveGroups(ConstTensor<Value> src, const Filters& filters, WeightOrder order,
                      const Window& window, int groups, Tensor<Value> dst) {
  if (dst.empty()) return;
  assert(groups > 0 && src.channels % groups == 0 && dst.channels % groups == 0);
  const KernelCounts counts{groups, dst.channels / groups, src.channels / groups,
                            window.kernel.area()};
  std::vector<typename Filters::Sum> sums(dst.width);
  for (int c = 0; c < dst.channels; ++c) {
    const int g = c / counts.outputs;
    for (int y = 0; y < dst.height; ++y) {
      std::fill(sums.begin(), sums.end(), filters.start(c));
      for (int i = 0; i < counts.inputs; ++i) {
        // The order of the weights matters only for this offset; within a kernel both orders are
        // alike.
        addPlaneToRow(src.plane(g * counts.inputs + i), filters,
                      counts.offset(order, g, c % counts.outputs, i), window, y, sums);
      }
      std::transform(sums.begin(), sums.end(), dst.row(c, y),
                     [&](auto sum) { return filters.output(sum); });
    }
  }
}

}  // namespace

void deconvolve(ConstTensor<float> src, const FloatFilters& filters, WeightOrder order,
                const Window& window, int groups, Tensor<float> dst) {
  deconvolveGroups(src, filters, order, window, groups, dst);
}

void deconvolve(ConstTensor<u8> src, const ByteFilters& filters, WeightOrder order,
                const Window& window, int groups, Tensor<u8> dst) {
  deconvolveGroups(src, filters, order, window, groups, dst);
}

}  // namespace lowlux::nn
