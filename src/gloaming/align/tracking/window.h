// The window that is compared around a tracked point.
#pragma once

#include <optional>
#include <vector>

#include "base/plane.h"

namespace lowlux::gloaming::align {

// A window's samples lie in one run, with a spare sample after each row and more at the end, so
// that one plain loop covers them all. Spare samples have no slope and so no say.
struct WindowLayout {
  // So many products of a difference and a slope fit 32 bits.
  static constexpr int kChunk = 64;

  Size size;

  int pitch() const { return size.width + 1; }
  int length() const { return roundUp(size.height * pitch(), kChunk); }
  Point<float> centre() const { return {(size.width - 1) * 0.5f, (size.height - 1) * 0.5f}; }
};

// Where a window lies: its first whole pixel, and the bilinear weights in Q14.
struct WindowPlace {
  Point<int> origin;
  int topLeft, topRight, bottomLeft, bottomRight;
};

// Nothing when the window would reach beyond a margin of its own size around the image.
std::optional<WindowPlace> placeWindow(Point<float> corner, Size window, Size image);

// Reads windows of one image, which has that margin.
class WindowSampler {
 public:
  WindowSampler(ConstPlane<u8> image, WindowLayout layout);

  // Writes layout.length() intensities in Q5.
  void sample(const WindowPlace& place, i16* samples);

 private:
  Plane<const u8> image_;
  WindowLayout layout_;
  std::optional<Point<int>> origin_;  // of pixels_; most steps of a search stay within a pixel
  std::vector<u8> pixels_;
};

}  // namespace lowlux::gloaming::align
