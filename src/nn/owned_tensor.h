#pragma once

#include "base/memory/buffer.h"
#include "nn/tensor.h"

namespace lowlux::nn {

// A tensor without gaps together with its memory; passed as a Tensor, it is a view of itself.
template <typename T>
class OwnedTensor : public Tensor<T> {
 public:
  // The values are not cleared. Throws std::bad_alloc.
  OwnedTensor(MemoryManager* memory, Shape extent)
      : Tensor<T>(nullptr, extent), values_(memory, extent.count()) {
    this->data = values_.data();
  }
  // From the process heap.
  explicit OwnedTensor(Shape extent) : OwnedTensor(nullptr, extent) {}

 private:
  Buffer<T> values_;
};

}  // namespace lowlux::nn
