// What lies beyond the planes of a tensor, and copies with more or less of it.
#pragma once

#include "kernels/border.h"
#include "nn/tensor.h"
#include "nn/windows/window.h"

namespace lowlux::nn {

template <typename T>
struct Outside {
  Border border = Border::kConstant;  // or kRepeat
  T value = 0;
};

// The planes of `dst` are those of `src` with the pads around them.
template <typename T>
void addBorder(ConstTensor<T> src, const Pads& pads, Outside<std::type_identity_t<T>> outside,
               Tensor<T> dst) {
  assert(src.channels == dst.channels && pads.around(src.size()) == dst.size());
  for (int c = 0; c < dst.channels; ++c) {
    if (src.empty()) {
      for (int y = 0; y < dst.height; ++y) std::fill_n(dst.row(c, y), dst.width, outside.value);
    } else {
      padPlane(src.plane(c), dst.plane(c), {pads.left, pads.top}, outside.border, outside.value);
    }
  }
}

// Whether `inner` is what is left of `bordered` without the pads, of which none is negative.
constexpr bool isCutOf(Shape bordered, const Pads& pads, Shape inner) {
  return bordered.channels == inner.channels && !pads.anyNegative() &&
         bordered.height == i64{pads.top} + inner.height + pads.bottom &&
         bordered.width == i64{pads.left} + inner.width + pads.right;
}

// The planes of `dst` are those of `src` without the pads.
template <typename T>
void cutBorder(ConstTensor<T> src, const Pads& pads, Tensor<T> dst) {
  assert(!pads.anyNegative());
  forEachRow(src.crop(pads.inside(src.size())), dst,
             [&](const T* from, T* to) { std::copy_n(from, dst.width, to); });
}

}  // namespace lowlux::nn
