// The boxes that the detector network judges and adjusts, in pixels of its input. Those of the
// engines' own detection layers are in nn/boxes.h.
#pragma once

#include <array>
#include <span>

#include "facedetect/face_alloc.h"
#include "facedetect/face_box.h"

namespace lowlux::facedetect {

using BoxOffsets = std::array<float, 4>;  // x, y, log of width, log of height

// A grid of cells, each with the same anchors: for every minimum size a square, then a square
// between it and its maximum size, if those are given, then a box for each aspect ratio but 1.
struct AnchorLevel {
  Size cells;
  Point<float> step;
  std::span<const float> minSizes;
  std::span<const float> variances;  // one for each offset, or one for all
  std::span<const float> maxSizes{};
  std::span<const float> aspectRatios{};
};

struct Anchor {
  FaceBox box;
  BoxOffsets variances;
};

int anchorsInCell(const AnchorLevel& level);

// Level by level, cells in reading order. Throws std::bad_alloc.
Buffer<Anchor> makeAnchors(MemoryManager* memory, std::span<const AnchorLevel> levels);

FaceBox decodedBox(const Anchor& anchor, const BoxOffsets& offsets);

}  // namespace lowlux::facedetect
