#pragma once

#include "base/memory/buffer.h"
#include "nn/tensor.h"

namespace lowlux::nn {

// A tensor without gaps together with its memory; passed as a Tensor, it is a view of itself. The
// values of a constant one can only be read.
template <typename T>
class OwnedTensor {
 public:
  // The values are not cleared. Throws std::bad_alloc.
  OwnedTensor(MemoryManager* memory, Shape extent)
      : shape_(extent), values_(memory, extent.count()) {}
  // From the process heap.
  explicit OwnedTensor(Shape extent) : OwnedTensor(nullptr, extent) {}

  Tensor<T> view() { return {values_.data(), shape_}; }
  Tensor<const T> view() const { return {values_.data(), shape_}; }
  operator Tensor<T>() { return view(); }
  operator Tensor<const T>() const { return view(); }
  Plane<T> plane(int c) { return view().plane(c); }
  Plane<const T> plane(int c) const { return view().plane(c); }

 private:
  Shape shape_;
  Buffer<T> values_;
};

}  // namespace lowlux::nn
