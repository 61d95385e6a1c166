// The noise level: the variance, in 8-bit units, that the merge expects of a frame's luma.
#pragma once

#include <span>

#include "base/image.h"

namespace lowlux::gloaming {

// The mean squared difference between the pixels of flat areas and their box mean, of radius 3 or,
// when `wide`, 5. Brightness is cut into as many bands as there are `bandLevels`; one with fewer
// than 1000 such pixels gets 0 and does not count. `means` is scratch of the luma's size.
float MeasureNoiseResiduals(MemoryManager* memory, ConstPlane<u8> luma, Plane<u8> means,
                            std::span<float> bandLevels, bool wide);

// The same, but bands without a level get the overall one.
float EstimateNoiseLevel(MemoryManager* memory, ConstPlane<u8> luma, std::span<float> bandLevels,
                         bool wide);

// From a table, by the denoise level. When that is below 0, an 8-bit frame is measured, and the
// result is at least 15; a 10-bit frame takes the default level.
float noiseLevelFor(MemoryManager* memory, const ImageRecord& reference, int denoiseLevel);

}  // namespace lowlux::gloaming
