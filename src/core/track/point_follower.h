// Follows one point from an anchor into another frame: Lucas-Kanade on a 21 x 21 window, in
// whole pixels down a pyramid and in 1/16 pixels at its foot.
#pragma once

#include <optional>
#include <span>

#include "base/owned_plane.h"
#include "kernels/gradients.h"

namespace lowlux {

// One level of the anchor's pyramid.
struct AnchorLevel {
  OwnedPlane<u8> samples;
  Gradients gradients;
};

// In 1/16 pixels.
struct Displacement {
  static constexpr int kFractionBits = 4;

  int x = 0;
  int y = 0;
};

// How far the point (x, y) has moved. Nothing when it is lost: at the border, without texture, or
// running away. The two pyramids have the same sizes, the largest first, and no empty level.
std::optional<Displacement> followPoint(std::span<const AnchorLevel> anchor,
                                        std::span<const Plane<const u8>> frame, int x, int y);

}  // namespace lowlux
