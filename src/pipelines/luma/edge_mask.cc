/*
 * Builds a mask of finely structured areas from the luma in one plane that each step rewrites.
 * Edges are joined into hard regions, small holes are filled and shadows removed; only then is the
 * mask softened along the luma and its upper half steepened. With a person, the mask is lowered
 * around them and smoothed a second time.
 */
#include "pipelines/luma/edge_mask.h"

#include <algorithm>
#include <vector>

#include "imagelib/filters/box_filter.h"
#include "imagelib/filters/edge_detector.h"
#include "imagelib/filters/guided_filter.h"
#include "imagelib/masks/components.h"
#include "kernels/min_max_filter.h"

namespace lowlux {
namespace {

constexpr double kEdgeThreshold = 2;
constexpr int kClosingRadius = 5;
constexpr int kSmallHolesPerPicture = 16;  // a hole is small below this fraction of the area
constexpr int kDarkLevel = 32;
constexpr int kPersonMargin = 12;

// Growing the edges, and then what they left free, closes the gaps between them. Each filter
// writes its result inverted.
// Also: invertMaskParallel.
void markDenseEdges(MemoryManager* memory, ConstPlane<u8> luma, Plane<u8> mask) {
  wicken::detectEdges(memory, luma, mask, 0, kEdgeThreshold, kEdgeThreshold);
  wicken::boxFilterThreshold(memory, mask, mask, wicken::kGrownMaskInverted, kClosingRadius);
  wicken::boxFilterThreshold(memory, mask, mask, wicken::kGrownMaskInverted, kClosingRadius);
}

void fillSmallHoles(MemoryManager* memory, Plane<u8> mask) {
  const wicken::ComponentSet holes = wicken::componentsLabel(memory, mask, {.value = 0});
  // On 1600 x 1200 samples, holes below 120000 are filled. Larger ones are taken for truly flat
  // areas and stay 0.
  const i64 smallArea = mask.size().area() / kSmallHolesPerPicture;
  // Label 0 marks samples that lie in no hole and fills nothing. The entries pushed below follow
  // the order of the records, so the first hole has label 1.
  std::vector<u8> fillOfLabel{0};
  for (const wicken::Component& hole : holes.records) {
    fillOfLabel.push_back(hole.area < smallArea ? 255 : 0);
  }
  const auto filled = [fill = fillOfLabel.data()](u8 m, i16 label) { return m | fill[label]; };
  mapSamples(mask, filled, mask, holes.labels);
}

void clearShadows(ConstPlane<u8> luma, Plane<u8> mask) {
  mapSamples(
      mask, [](u8 m, u8 y) { return y < kDarkLevel ? 0 : m; }, mask, luma);
}

void smoothAlongLuma(MemoryManager* memory, ConstPlane<u8> luma, Plane<u8> mask) {
  // The radius grows with the picture, a fifth of its shorter side, so the softening looks alike
  // at any size.
  const int radius = std::min(mask.width, mask.height) / 5;
  wicken::guidedFilterU8(memory, luma, mask, mask, {.radius = radius, .eps = 12});
}

// Slope 1.5 above the middle.
void stretchUpperHalf(Plane<u8> mask) {
  // 128 stays 128, 200 becomes 200 + 72 / 2 = 236, and from 213 on the result is 255.
  mapSamples(
      mask, [](u8 m) { return std::min(m + std::max(m - 128, 0) / 2, 255); }, mask);
}

void clearPerson(MemoryManager* memory, ConstPlane<u8> personWeight, Plane<u8> mask) {
  OwnedPlane<u8> grown(memory, mask.size());
  // The maximum carries the person's weight 12 samples outwards, so that the mask is already low
  // just beyond the outline.
  maxFilterU8(memory, personWeight, grown, kPersonMargin);
  // Person weight 64 limits the mask to 127; 128 or more limits it to 0.
  const auto limited = [](int m, int person) { return std::min(m, std::max(255 - 2 * person, 0)); };
  mapSamples(mask, limited, mask, grown);
}

}  // namespace

OwnedPlane<u8> buildEdgeMask(MemoryManager* memory, ConstPlane<u8> luma,
                             ConstPlane<u8> personWeight) {
  OwnedPlane<u8> mask(memory, luma.size());
  markDenseEdges(memory, luma, mask);
  fillSmallHoles(memory, mask);
  clearShadows(luma, mask);
  smoothAlongLuma(memory, luma, mask);
  stretchUpperHalf(mask);
  if (!personWeight.empty()) {
    clearPerson(memory, personWeight, mask);
    // Lowering the mask can leave steps around the person, which this evens out.
    smoothAlongLuma(memory, luma, mask);
  }
  return mask;
}

}  // namespace lowlux
