#pragma once

#include "facemask/raster/raster.h"

namespace lowlux::facemask {

// Spreads from pixel to edge neighbour, and reaches each pixel once until it is told to forget.
class Flood {
 public:
  Flood(MemoryManager* memory, Size size)
      : reached_(memory, size, 0), stack_(memory, size.area()) {}

  // Goes on from each pixel for which enter(pixel) is true. Returns how many it reached.
  template <typename Enter>
  i64 spread(MaskPoint seed, Enter enter) {
    i64 reached = 0;
    std::size_t pending = 0;
    const auto reach = [&](MaskPoint pixel) {
      if (!contains(Rect::of(reached_.size()), pixel) || std::exchange(at(reached_, pixel), 1))
        return;
      stack_[pending++] = pixel;
      ++reached;
    };
    for (reach(seed); pending > 0;) {
      const MaskPoint pixel = stack_[--pending];
      if (!enter(pixel)) continue;
      for (const MaskPoint step : kFourNeighbours) reach(pixel + step);
    }
    return reached;
  }

  void forget() { fillPlane(reached_, 0); }

 private:
  OwnedPlane<u8> reached_;
  Buffer<MaskPoint> stack_;
};

}  // namespace lowlux::facemask
