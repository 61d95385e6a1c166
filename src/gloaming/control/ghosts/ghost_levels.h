// From differences to weights. A level says how well a frame matches the reference, from 0 (not at
// all) to 8 (within the noise).
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/owned_plane.h"

namespace lowlux::gloaming {

// The level of each sum of differences over `windowArea` samples. It falls with the square of their
// mean as exp(-square / decay) does; squares from `squares` - 1 on count alike.
void BuildFusionWeightLut(int squares, int windowArea, float decay, std::span<u8> levels);

struct LevelTables {
  // Chroma windows hold 9 samples.
  LevelTables(float noiseLevel, int lumaWindowArea);

  std::vector<u8> luma;
  std::vector<u8> chroma;
};

// Y, U and V, each of the map's size.
using DifferenceSums = std::array<OwnedPlane<u16>, 3>;

// The worst level of the three planes decides: 8, 7 and 6 weigh 255, 127 and 63, all others 0. Off
// the border, a 6 with two or more neighbours below 6 weighs 0 too. Uses up the luma sums.
void GhostMapCombine(DifferenceSums& sums, const LevelTables& tables, Plane<u8> map);

// How much of the other frames is missing: 255 where all weigh 0, falling to 0 where they average
// 128. Returns the share of `combined` that is not 0. The reference's map is not read.
float CombineGhostMaps(MemoryManager* memory, std::span<const OwnedPlane<u8>> maps, int refIndex,
                       Plane<u8> combined);

}  // namespace lowlux::gloaming
