// How hard luma is denoised from place to place: a weight for every 4 x 4 pixels, 64 as a rule.
#pragma once

#include "base/image.h"
#include "base/owned_plane.h"
#include "gloaming/control/params.h"

namespace lowlux::gloaming {

// With the corner ramp and the dark-region boost of `params`.
OwnedPlane<u8> makeLumaWeightMap(MemoryManager* memory, const GloamingParams& params,
                                 const ImageRecord& image);

// Raises the weights by `boost` quarters where luma is below 16 + 10 x `thresholdStep`, and by less
// and less from there to 150.
void LumaWeightMapFinish(ConstPlane<u8> quarterLuma, Plane<u8> weights, int boost,
                         int thresholdStep);

}  // namespace lowlux::gloaming
