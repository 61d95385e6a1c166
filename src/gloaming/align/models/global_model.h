// The model of a whole frame and those of its 3 x 3 regions.
#pragma once

#include <array>

#include "base/result.h"
#include "gloaming/align/models/estimators.h"
#include "gloaming/align/types/scene_labels.h"

namespace lowlux::gloaming::align {

inline constexpr Result kNoGlobalModel = 0x7001;
inline constexpr Result kNoLocalModels = 0x7002;

inline constexpr int kRegionsPerSide = 3;
inline constexpr int kRegions = kRegionsPerSide * kRegionsPerSide;

// What moves by itself. Without a mask the labels do not count.
struct RegionLabels {
  Plane<const u8> mask;
  std::array<Label, kRegions> labels{};
};

struct GlobalModels {
  FittedModel global;
  std::array<FittedModel, kRegions> regions;
  // With a mask: of the pairs on its two values. Regions with that label take them as they are.
  FittedModel masked;
  FittedModel face;
};

// Also drops from `pairs` those that no region's model explains. kTooFewPairs and kNoGlobalModel
// write nothing; after kNoLocalModels only `models.global` counts, and is affine.
[[nodiscard]] Result EstimateGlobalModel(MatchedPairs& pairs, const RegionLabels& scene, Size image,
                                         GlobalModels& models);

}  // namespace lowlux::gloaming::align
