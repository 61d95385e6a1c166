#pragma once

#include <array>

#include "facedetect/face_alloc.h"
#include "nn/tensor.h"

namespace lowlux::facedetect {

// Planar floats without gaps.
struct FaceTensor {
  int batch = 0;
  nn::Shape shape;
  Buffer<float> values;

  nn::Tensor<float> firstItem() { return {values.data(), shape}; }
  nn::Tensor<const float> firstItem() const { return {values.data(), shape}; }
};

// All zero. Throws std::bad_alloc.
inline FaceTensor FaceTensorCreate(MemoryManager* memory, int batch, nn::Shape shape) {
  return {batch, shape, FaceAlloc<float>(memory, batch * shape.count())};
}

// The product of batch, channels, height and width, from the one at index `first` on.
inline int FaceTensorInnerCount(const FaceTensor& tensor, int first) {
  const std::array sides{tensor.batch, tensor.shape.channels, tensor.shape.height,
                         tensor.shape.width};
  int count = 1;
  for (int i = std::max(first, 0); i < std::ssize(sides); ++i) count *= sides[i];
  return count;
}

inline int FaceTensorCount(const FaceTensor& tensor) { return FaceTensorInnerCount(tensor, 0); }

}  // namespace lowlux::facedetect
