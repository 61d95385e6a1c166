/*
 * Lays out the detector's anchors cell by cell, and turns the network's offsets for an anchor back
 * into a box. The count and the filling both take their shapes from shapesInCell, which keeps the
 * buffer exactly as long as what is written to it.
 */
#include "facedetect/networks/anchors.h"

#include <cmath>
#include <vector>

namespace lowlux::facedetect {
namespace {

// Widths and heights.
std::vector<Point<float>> shapesInCell(const AnchorLevel& level) {
  std::vector<Point<float>> shapes;
  for (std::size_t i = 0; i < level.minSizes.size(); ++i) {
    const float size = level.minSizes[i];
    shapes.push_back({size, size});
    if (!level.maxSizes.empty()) {
      // The geometric mean: 16 and 64 give a square of 32. If maximum sizes are given, each
      // minimum size needs one.
      const float between = std::sqrt(size * level.maxSizes[i]);
      shapes.push_back({between, between});
    }
    for (const float ratio : level.aspectRatios) {
      // The area stays that of the square: size 16 with ratio 4 gives 32 x 8.
      if (ratio != 1) shapes.push_back({size * std::sqrt(ratio), size / std::sqrt(ratio)});
    }
  }
  return shapes;
}

BoxOffsets variancesOf(const AnchorLevel& level) {
  const std::span<const float> v = level.variances;
  return v.size() == 1 ? BoxOffsets{v[0], v[0], v[0], v[0]} : BoxOffsets{v[0], v[1], v[2], v[3]};
}

}  // namespace

int anchorsInCell(const AnchorLevel& level) { return static_cast<int>(shapesInCell(level).size()); }

Buffer<Anchor> makeAnchors(MemoryManager* memory, std::span<const AnchorLevel> levels) {
  i64 count = 0;
  for (const AnchorLevel& level : levels) count += level.cells.area() * anchorsInCell(level);
  Buffer<Anchor> anchors = FaceAlloc<Anchor>(memory, count);

  Anchor* next = anchors.begin();
  for (const AnchorLevel& level : levels) {
    const std::vector<Point<float>> shapes = shapesInCell(level);
    for (int y = 0; y < level.cells.height; ++y) {
      for (int x = 0; x < level.cells.width; ++x) {
        // Half a step in, so with a step of 8 the first centre is at 4.
        const Point<float> centre{level.step.x * (x + 0.5f), level.step.y * (y + 0.5f)};
        for (const auto [width, height] : shapes) {
          *next++ = {{nn::Box::around(centre, width, height)}, variancesOf(level)};
        }
      }
    }
  }
  return anchors;
}

FaceBox decodedBox(const Anchor& anchor, const BoxOffsets& offsets) {
  // This works only while FaceBox adds no data members to those of nn::Box.
  const auto [left, top, right, bottom] = anchor.box;
  return {nn::decodeBox(std::array{left, top, right, bottom}, anchor.variances, offsets)};
}

}  // namespace lowlux::facedetect
