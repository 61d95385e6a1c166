#pragma once

#include <optional>

#include "base/numbers.h"

namespace lowlux {

// Which way the chin of a face points in the picture, to the nearest quarter turn.
enum class Chin { kDown, kRight, kUp, kLeft };

// By how many degrees a face is turned in the picture, anticlockwise: at 90 its chin points right.
enum class OrientationCode : i32 { k0 = 1, k90 = 2, k270 = 3, k180 = 4 };

constexpr bool isValid(OrientationCode code) {
  return OrientationCode::k0 <= code && code <= OrientationCode::k180;
}

// The code must be valid.
constexpr int degreesOf(OrientationCode code) {
  constexpr int kDegrees[] = {0, 90, 270, 180};
  return kDegrees[static_cast<int>(code) - 1];
}

// Nothing for an angle other than 0, 90, 180 and 270.
constexpr std::optional<OrientationCode> orientationOf(int degrees) {
  using enum OrientationCode;
  for (const OrientationCode code : {k0, k90, k180, k270}) {
    if (degreesOf(code) == degrees) return code;
  }
  return std::nullopt;
}

}  // namespace lowlux
