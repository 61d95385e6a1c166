// One copy for every change of layout: the two sides say how far apart their values lie.
#pragma once

#include <algorithm>
#include <array>

#include "nn/tensor.h"

namespace lowlux::nn {

// Value (i, j, k) lies at data[i * steps[0] + j * steps[1] + k * steps[2]].
template <typename T>
struct Strided {
  T* data;
  std::array<std::ptrdiff_t, 3> steps;
};

// The axes of a tensor, numbered 0 for channels, 1 for rows and 2 for columns, in some order.
using AxisOrder = std::array<int, 3>;
inline constexpr AxisOrder kChannelsFirst = {0, 1, 2};
inline constexpr AxisOrder kChannelsLast = {1, 2, 0};

template <typename T>
Strided<T> strided(Tensor<T> tensor, AxisOrder order = kChannelsFirst) {
  const std::ptrdiff_t steps[] = {tensor.planePitch, tensor.rowPitch, 1};
  return {tensor.data, {steps[order[0]], steps[order[1]], steps[order[2]]}};
}

constexpr Shape reordered(Shape shape, AxisOrder order) {
  const int lengths[] = {shape.channels, shape.height, shape.width};
  return {lengths[order[0]], lengths[order[1]], lengths[order[2]]};
}

// The two sides do not overlap. Values are converted where the types differ.
template <typename Src, typename Dst>
void copyStrided(Strided<Src> src, Strided<Dst> dst, Shape extent) {
  const bool inRuns = src.steps[2] == 1 && dst.steps[2] == 1;
  for (int i = 0; i < extent.channels; ++i) {
    for (int j = 0; j < extent.height; ++j) {
      const Src* from = src.data + i * src.steps[0] + j * src.steps[1];
      Dst* to = dst.data + i * dst.steps[0] + j * dst.steps[1];
      if (inRuns) {
        std::copy_n(from, extent.width, to);
      } else {
        for (int k = 0; k < extent.width; ++k) to[k * dst.steps[2]] = from[k * src.steps[2]];
      }
    }
  }
}

// Axis i of dst is axis order[i] of src.
template <typename T>
void permute(ConstTensor<T> src, AxisOrder order, Tensor<T> dst) {
  assert(reordered(src.shape(), order) == dst.shape());
  copyStrided(strided(src, order), strided(dst), dst.shape());
}

template <typename T>
void copy(ConstTensor<T> src, Tensor<T> dst) {
  permute(src, kChannelsFirst, dst);
}

// The first channel of each group, then the second of each, and so on. `groups` divides them.
template <typename T>
void shuffleChannels(ConstTensor<T> src, int groups, Tensor<T> dst) {
  const int perGroup = src.channels / groups;
  for (int c = 0; c < src.channels; ++c) {
    copy(src.channel(c), dst.channel(c % perGroup * groups + c / perGroup));
  }
}

// The same values in the same order, in another shape.
template <typename T>
void reshape(ConstTensor<T> src, Tensor<T> dst) {
  assert(src.shape().count() == dst.shape().count());
  const auto at = [](auto tensor, i64 index) {
    const i64 row = index / tensor.width;
    return tensor.row(row / tensor.height, row % tensor.height) + index % tensor.width;
  };
  for (i64 done = 0; done < dst.shape().count();) {
    const i64 run = std::min(src.width - done % src.width, dst.width - done % dst.width);
    std::copy_n(at(src, done), run, at(dst, done));
    done += run;
  }
}

}  // namespace lowlux::nn
