// Chooses the luminance that tone mapping turns into white: one for the picture, one for each tile.
#pragma once

#include <optional>
#include <span>

#include "base/owned_plane.h"

namespace lowlux {

// Ghost regions that the frame below the reference fills, and that frame's luma.
struct HandedDownRegions {
  ConstPlane<u8> regions;
  ConstPlane<u8> luma;
};

// What the best exposed frame shows at each pixel: the luma of the last frame whose weight is above
// 100, or 0. Regions handed down (above 100, too) show their own frame's luma, brightened. There is
// at least one frame, and all planes have one size.
OwnedPlane<u8> buildBestExposedLuma(MemoryManager* memory,
                                    std::span<const ConstPlane<u8>> weightMaps,
                                    std::span<const ConstPlane<u8>> lumas,
                                    const std::optional<HandedDownRegions>& handedDown = {});

struct BrightnessTargets {
  int global = 0;
  OwnedPlane<i32> local;  // for every pixel, the target of its tile
};

// The candidates are 3000, 3150, ... below `maxTarget`, in the scale of `luminance`. Each pixel
// votes against those that would clip it, or dull it where the best exposed luma is blown out.
// Tiles are also drawn to the global target and to their neighbours' targets.
BrightnessTargets searchTargetBrightness(MemoryManager* memory, ConstPlane<u8> bestExposedLuma,
                                         ConstPlane<i16> luminance, int maxTarget, Size tile);

}  // namespace lowlux
