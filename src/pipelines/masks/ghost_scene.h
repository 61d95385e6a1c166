#pragma once

#include <vector>

#include "pipelines/capture.h"

namespace lowlux {

// A rectangle of a burst's work-size planes, with what the search for ghosts needs of it whichever
// frame is the baseline. Most of it is a view of the capture.
struct GhostScene {
  struct View {
    ConstPlane<u8> luma, mappedLuma, r, g, b;
    OwnedPlane<u8> smoothLuma;  // mappedLuma's 3 x 3 mean
    OwnedPlane<u8> peak;        // the highest of luma, r, g and b
    OwnedPlane<u8> fillCost;    // 0..5: the harm of filling a ghost with this clipped or dark pixel
  };

  GhostScene(const Capture& capture, const Rect& area);

  int frameCount() const { return static_cast<int>(frames.size()); }
  Size size() const { return motion.size(); }

  MemoryManager* const memory;
  const PipelineTraits::Ghosts& traits;
  const ConstPlane<u8> motion;
  const ConstPlane<u8> colourMask;
  OwnedPlane<u8> halo;  // 255 around the larger coloured lights
  std::vector<View> frames;
};

// The rectangle to which the search can be confined without changing its result; empty when
// nothing moved.
Rect ghostSearchArea(ConstPlane<u8> motion);

}  // namespace lowlux
