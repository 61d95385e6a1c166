// Denoises a merged image once more where few frames were averaged, so that it is evenly clean.
#pragma once

#include "base/image.h"

namespace lowlux::gloaming {

struct RefineAmount {
  float strength;     // of the luma denoising at full size
  float chromaSigma;  // see RefineChroma8
};

// `output` comes in as a copy of `merged`, and takes the denoised picture in proportion to the
// quarter-size `combinedMap`. Specks under three samples wide are cleared from that map first.
// 8-bit luma is denoised only `withLuma`. Chroma for which there is no memory stays as merged.
[[nodiscard]] Result RefineMerged(MemoryManager* memory, const ImageRecord& merged,
                                  ImageRecord output, Plane<u8> combinedMap, bool withLuma,
                                  RefineAmount amount);

// The same inside `region`, fading out over its edges; the map is lowered to match. A region that
// misses the image changes nothing.
[[nodiscard]] Result RefineMergedRegion(MemoryManager* memory, const ImageRecord& merged,
                                        ImageRecord output, Plane<u8> combinedMap,
                                        const Rect& region, RefineAmount amount);

}  // namespace lowlux::gloaming
