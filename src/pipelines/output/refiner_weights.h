// Where the mask refiner adds contrast. All planes are of a quarter of the picture's size per side.
#pragma once

#include "base/owned_plane.h"
#include "pipelines/output/mask_refiner.h"

namespace lowlux {

// From the scale of the settings to that of the weights.
inline constexpr int kWeightPerGain = 5;

struct RefineMaps {
  OwnedPlane<u8> luma;     // of every fourth pixel
  OwnedPlane<u8> lowest;   // of R, G and B among those pixels, about height / 120 far around
  OwnedPlane<u8> highest;  // likewise
};

RefineMaps prepareRefineMaps(MemoryManager* memory, const ImageRecord& picture);

// 0 .. 5 * gain: follows the edge mask, but no higher than the way to white and to black allows.
OwnedPlane<u8> buildWeightMask(MemoryManager* memory, const RefineMaps& maps,
                               ConstPlane<u8> edgeMask, const RefinerSettings& settings);

// weight = (slope * luma + offset) / 1024 around each sample, so that weights follow the edges of
// the full-size luma. Both planes have one more column, a copy of the last.
struct WeightLines {
  OwnedPlane<i32> slope;
  OwnedPlane<i32> offset;
};

// The averaged coefficients of a guided filter over about a sixth of the height.
WeightLines fitWeightLines(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> weights);

}  // namespace lowlux
