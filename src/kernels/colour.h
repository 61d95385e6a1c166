// Single pixels between full-range BT.601 YUV and RGB, in fixed point. All of it is inline and
// free of branches, so that a row loop around it vectorises.
#pragma once

#include <algorithm>

#include "base/numbers.h"

namespace lowlux {

struct Rgb {
  i32 r, g, b;

  constexpr i32 lowest() const { return std::min(std::min(r, g), b); }
  constexpr i32 highest() const { return std::max(std::max(r, g), b); }
  constexpr Rgb clamped(i32 top) const {
    return {std::clamp(r, 0, top), std::clamp(g, 0, top), std::clamp(b, 0, top)};
  }

  friend constexpr bool operator==(const Rgb&, const Rgb&) = default;
};

struct Yuv {
  i32 y, u, v;

  friend constexpr bool operator==(const Yuv&, const Yuv&) = default;
};

namespace detail {

// 8-bit YUV to RGB with `kFractionBits` more bits, rounded and not clamped.
template <int kFractionBits>
constexpr Rgb yuvToRgb(i32 y, i32 u, i32 v) {
  constexpr int kShift = 15 - kFractionBits;
  const i32 base = (y << 15) + (1 << (kShift - 1));
  return {(base + 45974 * (v - 128)) >> kShift,
          (base - 11272 * (u - 128) - 23396 * (v - 128)) >> kShift,
          (base + 58098 * (u - 128)) >> kShift};
}

// The chroma is measured from the clamped luma.
template <int kBits>
constexpr Yuv rgbToYuv(i32 r, i32 g, i32 b) {
  constexpr i32 kTop = (1 << kBits) - 1;
  constexpr i32 kGrey = 1 << (kBits - 1);
  const i32 y = std::clamp((306 * r + 601 * g + 117 * b + 512) >> 10, 0, kTop);
  return {y, std::clamp((((b - y) * 578 + 512) >> 10) + kGrey, 0, kTop),
          std::clamp((((r - y) * 730 + 512) >> 10) + kGrey, 0, kTop)};
}

}  // namespace detail

// 8-bit YUV to RGB of the same scale, by way of Q15. Not clamped: a channel may lie outside 0..255.
constexpr Rgb yuvToRgbQ15(i32 y, i32 u, i32 v) { return detail::yuvToRgb<0>(y, u, v); }

// 8-bit YUV to RGB of 16 times the scale, clamped to 0..4095.
constexpr Rgb yuvToRgb12(i32 y, i32 u, i32 v) { return detail::yuvToRgb<4>(y, u, v).clamped(4095); }

// RGB, in range or not, to YUV of the same scale, clamped. Grey has a chroma of 128 or 2048.
constexpr Yuv rgbToYuv8(i32 r, i32 g, i32 b) { return detail::rgbToYuv<8>(r, g, b); }
constexpr Yuv rgbToYuv12(i32 r, i32 g, i32 b) { return detail::rgbToYuv<12>(r, g, b); }

}  // namespace lowlux
