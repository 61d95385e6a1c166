// Chroma denoising at a quarter of the luma's size, with a range filter across and then down that
// stops at differences in luma or chroma, and is more lenient towards the corners.
#pragma once

#include <algorithm>

#include "base/image.h"
#include "gloaming/denoise/resample/block_resample.h"

namespace lowlux::gloaming {

// For NV12 and NV21 images of one size, which may be the same. Writes only the chroma of `dst`, and
// nothing after a failure. `strength` runs from 5 to 100. kInvalidArgument for a side under 4.
[[nodiscard]] Result ChromaDenoiseQuarter(MemoryManager* memory, const ImageRecord& src,
                                          ImageRecord dst, int strength);

struct ChromaQuarterTuning {
  int strength;
  int floorPercent;  // what a difference counts for next to the pixel; at the radius it is 100
  int tapStep;       // at least 1

  // What ChromaDenoiseQuarter uses.
  static constexpr ChromaQuarterTuning forStrength(int strength) {
    return {strength, 25 - strength / 4, std::clamp(2 * strength / 25 + 1, 1, 4)};
  }
};

// The steps of ChromaDenoiseQuarter. They work on luma and chroma pairs with a quarter of the
// image's pixels each way.
void QuarterDownscale(const ImageRecord& src, Plane<u8> luma, Plane<u8> pairs);
// Across, and then down. `dst` may be `pairs`.
// Also: ChromaFilterPassH, ChromaFilterPassV.
void ChromaQuarterFilter(MemoryManager* memory, ConstPlane<u8> luma, ConstPlane<u8> pairs,
                         Plane<u8> dst, ChromaQuarterTuning tuning);
inline constexpr auto& ChromaUpsample2xParallel = UpscaleBackParallel;

}  // namespace lowlux::gloaming
