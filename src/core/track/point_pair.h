#pragma once

namespace lowlux {

// One scene point, in pixels: at (x0, y0) in the anchor and at (x1, y1) in another frame.
struct PointPair {
  float x0 = 0;
  float y0 = 0;
  float x1 = 0;
  float y1 = 0;

  friend constexpr bool operator==(const PointPair&, const PointPair&) = default;
};

}  // namespace lowlux
