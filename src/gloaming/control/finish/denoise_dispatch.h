// From the post-process's modes and strengths to the denoisers. All work in place unless they take
// a destination, pass the denoisers' codes on, and do nothing for a strength below 1 or, unless
// they say otherwise, an unknown mode. Strengths reach 20.
#pragma once

#include "base/image.h"
#include "gloaming/control/params.h"

namespace lowlux::gloaming {

// Luma, then chroma, at the image's depth.
[[nodiscard]] Result GloamingDenoiseDispatch(MemoryManager* memory, const GloamingParams& params,
                                             ImageRecord image);

// Mode 0 takes out coarse noise only; 1 filters by range down a pyramid, under the weight map; 2
// filters along lines down a pyramid, and is kUnsupported in 10 bits like every higher mode.
[[nodiscard]] Result LumaDenoise8(MemoryManager* memory, const GloamingParams& params,
                                  ImageRecord image);
[[nodiscard]] Result LumaDenoise10(MemoryManager* memory, const GloamingParams& params,
                                   ImageRecord image);

// Mode 0 filters U and V each down a pyramid; 1 is a guided filter and 2 a range filter, both at a
// quarter of the size. 10-bit chroma is filtered in 8 bits.
[[nodiscard]] Result ChromaDenoise8(MemoryManager* memory, const ImageRecord& src, ImageRecord dst,
                                    int mode, int strength);
[[nodiscard]] Result ChromaDenoise10(MemoryManager* memory, ImageRecord image, int mode,
                                     int strength);

// The last touch, which sharpens while it spares noise. Mode 0 works against a box mean, 1 and 2
// against a median; 3 and 4, for 8 bits only, at two scales, 4 with the detail cleaned first.
[[nodiscard]] Result LumaPostDenoiseDispatch(MemoryManager* memory, const GloamingParams& params,
                                             ImageRecord image);

}  // namespace lowlux::gloaming
