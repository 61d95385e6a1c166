/*
 * Takes both slopes of a byte plane in one call and narrows them to signed bytes.
 */
#include "kernels/gradients.h"

#include "kernels/slopes.h"

namespace lowlux {

Gradients sobelGradients(MemoryManager* memory, ConstPlane<u8> plane) {
  Gradients gradients{{memory, plane.size()}, {memory, plane.size()}};
  const auto eighth = [](Point<i16> slope) -> Point<i8> {
    // Sums span -1020 to 1020, so eighths span -128 to 127.
    return {static_cast<i8>(slope.x >> 3), static_cast<i8>(slope.y >> 3)};
  };
  Sobel::over(plane, Rect::of(plane.size()), Border::kRepeat, gradients.x.view(),
              gradients.y.view(), eighth);
  return gradients;
}

}  // namespace lowlux
