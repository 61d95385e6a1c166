// The arithmetic of network layers, once for both engines: drova/ and vynet/. Nothing here checks
// an argument, logs, or knows a model's format; that is the engines' work. What a routine takes for
// granted it asserts. All of it runs on the calling thread, on the Tensor views of this file.
//
//   weighted/  convolution, deconvolution and dense layers, each one loop for floats and for bytes.
//              convolution.cc is the networks' hot loop, and shaped for speed.
//   windows/   how a window moves over a plane, and pooling
//   values/    activations, softmax, the exponential, and the way from a sum back to a byte
//   layout/    borders, resizing, and the one strided copy behind every permutation
//   boxes.h    the priors, decoding and suppression of a detection head
//
// Where a routine takes an order of summation or a kind of exponential (DotOrder, SumOrder,
// LineSum, Exponential), the choices agree to rounding. Each layer of an engine names one, so that
// its last bits are the same on every processor.
#pragma once

#include <cassert>
#include <cstddef>
#include <span>
#include <type_traits>

#include "base/plane.h"

namespace lowlux::nn {

struct Shape {
  int channels = 0;
  int height = 0;
  int width = 0;

  constexpr Size size() const { return {width, height}; }
  constexpr i64 count() const { return channels * size().area(); }

  friend constexpr bool operator==(Shape, Shape) = default;
};

enum class Axis { kChannel, kHeight, kWidth };

// A view of one plane of values for each channel. It never owns them, and is passed by value. A
// batch is a tensor for each of its items; a vector is planes of one value, or a single row.
template <typename T>
struct Tensor {
  T* data = nullptr;
  int channels = 0;
  int height = 0;
  int width = 0;
  std::ptrdiff_t planePitch = 0;  // in values
  int rowPitch = 0;

  constexpr Tensor() = default;
  constexpr Tensor(T* first, Shape extent, std::ptrdiff_t betweenPlanes, int betweenRows)
      : data(first),
        channels(extent.channels),
        height(extent.height),
        width(extent.width),
        planePitch(betweenPlanes),
        rowPitch(betweenRows) {}
  // No gaps between rows.
  constexpr Tensor(T* first, Shape extent, std::ptrdiff_t betweenPlanes)
      : Tensor(first, extent, betweenPlanes, extent.width) {}
  // No gaps at all.
  constexpr Tensor(T* first, Shape extent) : Tensor(first, extent, extent.size().area()) {}
  // A writable tensor converts to one that is only read.
  template <typename Writable>
  requires std::is_same_v<const Writable, T>
  constexpr Tensor(const Tensor<Writable>& tensor)
      : Tensor(tensor.data, tensor.shape(), tensor.planePitch, tensor.rowPitch) {}

  constexpr Shape shape() const { return {channels, height, width}; }
  constexpr Size size() const { return {width, height}; }
  constexpr bool empty() const { return channels <= 0 || height <= 0 || width <= 0; }

  T* row(int c, int y) const { return data + c * planePitch + std::ptrdiff_t{y} * rowPitch; }
  T& at(int c, int y, int x) const { return row(c, y)[x]; }
  Plane<T> plane(int c) const { return {row(c, 0), width, height, rowPitch}; }

  // Whether each plane is one run of values.
  constexpr bool hasPackedRows() const { return rowPitch == width || height <= 1; }
  std::span<T> values(int c) const {
    assert(hasPackedRows());
    return {row(c, 0), static_cast<std::size_t>(size().area())};
  }
  // The same values with each plane as a single row.
  Tensor flattened() const {
    assert(hasPackedRows());
    return {data, {channels, 1, height * width}, planePitch};
  }

  // Some of the channels.
  Tensor slice(Range range) const {
    return {row(range.begin, 0), {range.size(), height, width}, planePitch, rowPitch};
  }
  Tensor channel(int c) const { return slice({c, c + 1}); }
  // One of `groups` equal runs of channels.
  Tensor group(int index, int groups) const {
    const int each = channels / groups;
    return slice({index * each, (index + 1) * each});
  }
  // The same window of every plane.
  Tensor crop(const Rect& rect) const {
    return {row(0, rect.top) + rect.left,
            {channels, rect.height(), rect.width()},
            planePitch,
            rowPitch};
  }
};

// A tensor that is only read. In a template it takes no part in deducing T, so that a writable
// tensor converts to it.
template <typename T>
using ConstTensor = Tensor<const std::type_identity_t<T>>;

// Calls visit(src, dst) with each pair of rows of two tensors of one shape.
template <typename Src, typename Dst, typename Visit>
void forEachRow(Tensor<Src> src, Tensor<Dst> dst, Visit visit) {
  assert(src.shape() == dst.shape());
  for (int c = 0; c < dst.channels; ++c) {
    for (int y = 0; y < dst.height; ++y) visit(src.row(c, y), dst.row(c, y));
  }
}

// dst = map(src), value by value. The two may be the same tensor.
template <typename Src, typename Dst, typename Map>
void mapValues(Tensor<Src> src, Tensor<Dst> dst, Map map) {
  if (src.hasPackedRows() && dst.hasPackedRows()) {
    assert(src.shape() == dst.shape());
    src = src.flattened();
    dst = dst.flattened();
  }
  forEachRow(src, dst, [map, width = dst.width](Src* from, Dst* to) {
    for (int x = 0; x < width; ++x) to[x] = map(from[x]);
  });
}

// dst(c, y, x) = valueAt(c, y, x), in the order in which the values lie.
template <typename T, typename ValueAt>
void fillPositions(Tensor<T> dst, ValueAt valueAt) {
  for (int c = 0; c < dst.channels; ++c) {
    for (int y = 0; y < dst.height; ++y) {
      T* row = dst.row(c, y);
      for (int x = 0; x < dst.width; ++x) row[x] = valueAt(c, y, x);
    }
  }
}

}  // namespace lowlux::nn
