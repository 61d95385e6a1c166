#pragma once

#include <optional>

#include "drova/feature_map.h"

namespace lowlux::drova {

// An axis code is 256 * dims + the axis, counted from the outermost that so many dims have.
constexpr i32 axisCode(i32 dims, int axis) { return 256 * dims + axis; }

// Nothing when the code names no axis of such an image.
constexpr std::optional<nn::Axis> axisOf(i32 dims, i32 code) {
  if (dims < kVector || dims > kMap || code < axisCode(dims, 0) || code >= axisCode(dims, dims)) {
    return std::nullopt;
  }
  return nn::Axis(code - axisCode(dims, 0) + kMap - dims);
}

}  // namespace lowlux::drova
