// Sharpening of 8-bit luma at several scales. A detail sample v stands for v - 128.
#pragma once

#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

struct LevelBoost {
  int gain;   // 16 adds the detail once
  int limit;  // the most that is added, in levels
};

// What cleans the detail before it is added.
enum class DetailPath {
  kRange = 0,   // RangeWeightedLevelFilter, at half the strength for each coarser level
  kWeight = 1,  // DetailFilterPassA and B
};

// Takes the detail of each level of a pyramid, cleans it when `rangeStrength` is above 0, and adds
// it to `image`, the full size's first. An unknown path does nothing. kInvalidArgument for an empty
// plane or other than 1 to 4 levels; a plane too small for all gets fewer. When memory runs out,
// `image` is as it was.
// Also: PyramidLevelsRangePath, PyramidLevelsWeightPath.
[[nodiscard]] Result PyramidDetailBoost(MemoryManager* memory, Plane<u8> image,
                                        std::span<const LevelBoost> levels, int rangeStrength,
                                        DetailPath path);

// A plane less its 5 x 5 binomial mean, into another plane; differences of one level become 0.
// Also: Blur14641Parallel.
void DetailLayer14641Parallel(ConstPlane<u8> src, Plane<u8> detail);

// `out` may be `base`.
void ScaledDetailAddBack(ConstPlane<u8> base, ConstPlane<u8> detail, Plane<u8> out,
                         LevelBoost boost);

}  // namespace lowlux::gloaming
