// How the window of a convolution or a pooling moves over a plane.
#pragma once

#include "base/geometry.h"

namespace lowlux::nn {

// Sizes that follow from the parameters of a layer are worked out in 64 bits. One that is too large
// for an int becomes the largest int, and then there is no memory for such a plane.
constexpr Size clampedSize(i64 width, i64 height) {
  return {clampTo<int>(width), clampTo<int>(height)};
}

// Rows and columns around a plane.
struct Pads {
  int top = 0;
  int left = 0;
  int bottom = 0;
  int right = 0;

  constexpr bool anyPositive() const { return top > 0 || left > 0 || bottom > 0 || right > 0; }
  constexpr bool anyNegative() const { return top < 0 || left < 0 || bottom < 0 || right < 0; }

  constexpr Size around(Size size) const {
    return clampedSize(i64{left} + size.width + right, i64{top} + size.height + bottom);
  }
  // What is left of a padded plane without them.
  constexpr Rect inside(Size padded) const {
    return {left, top, padded.width - right, padded.height - bottom};
  }
};

// Tap (kx, ky) of the window at (x, y) lies on column x * stride.width + kx * dilation.width -
// pads.left, and on the row likewise. Note that a Size names the width first.
struct Window {
  Size kernel = {1, 1};
  Size stride = {1, 1};
  Size dilation = {1, 1};
  Pads pads = {};

  constexpr bool isWellFormed() const {
    return std::min({kernel.width, kernel.height, stride.width, stride.height, dilation.width,
                     dilation.height}) >= 1;
  }
  // From the first tap to the last.
  constexpr Size reach() const {
    return clampedSize((i64{kernel.width} - 1) * dilation.width + 1,
                       (i64{kernel.height} - 1) * dilation.height + 1);
  }
  // The columns and rows that so many positions cover together.
  constexpr Size extent(Size positions) const {
    return clampedSize((i64{positions.width} - 1) * stride.width + reach().width,
                       (i64{positions.height} - 1) * stride.height + reach().height);
  }
  // How often the window fits into the padded plane, if it does at all.
  constexpr Size positionsOn(Size plane) const {
    const Size padded = pads.around(plane);
    return clampedSize((i64{padded.width} - reach().width) / stride.width + 1,
                       (i64{padded.height} - reach().height) / stride.height + 1);
  }
};

// The window that a named kernel is made for. Strides and dilations are equal both ways.
struct KernelShape {
  int rows;
  int columns;
  int stride = 1;
  int dilation = 1;

  constexpr Window window(Pads pads = {}) const {
    return {{columns, rows}, {stride, stride}, {dilation, dilation}, pads};
  }
  constexpr bool serves(const Window& other) const {
    const Window own = window();
    return own.kernel == other.kernel && own.stride == other.stride &&
           own.dilation == other.dilation;
  }
};

// Those i in 0 .. count - 1 for which first + i * step lies in 0 .. length - 1.
constexpr Range stepsInside(i64 first, int step, int count, int length) {
  const auto firstFrom = [=](i64 place) {
    return static_cast<int>(std::min<i64>(ceilDiv(std::max<i64>(place - first, 0), step), count));
  };
  return {firstFrom(0), firstFrom(length)};
}

}  // namespace lowlux::nn
