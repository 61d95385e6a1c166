// Luma denoising down a pyramid. Each level, coarsest first, is filtered; what that changed is
// enlarged and added to the next finer level before its turn comes.
//
// There is one strength for each level, the full size first. A level without a strength above 0 is
// not filtered and drops the corrections of the coarser ones, except that the full size always
// takes them. kInvalidArgument for other than 1 to 4 levels, or planes that are empty or differ in
// size. A plane too small for all levels gets fewer.
#pragma once

#include <span>

#include "base/memory/memory_manager.h"
#include "base/plane.h"
#include "base/result.h"

namespace lowlux::gloaming {

// What filters the reduced levels, and what the full size.
enum class PyramidMode : u32 {
  kLineBlend = 0,          // DetailFilterPassA and B; the half size's findings, enlarged
  kGuidedRange = 1,        // the same; RangeWeightedLevelFilter5x5 at ten times the strength
  kGuidedDirectional = 2,  // the same; DirectionalWeightFilter
  kDirectional = 3,        // DirectionalWeightFilter throughout, without the guide
  kRangeKernel = 4,        // RangeKernelFilter throughout, without the guide
};

// The first three modes take their line weights from a pyramid of `guide`. Only kLineBlend, when
// `guide` is `src`, takes them from the corrected levels. With `level1Variant` 4 the three blend
// the half size by the quarter size's findings. `work` is the output, a plane of its own; an
// unknown mode leaves it alone.
// Also: PyramidDenoiseSelfGuided, PyramidDenoiseGuided, PyramidDenoiseGuidedRange,
// PyramidDenoiseGuidedDirectional, PyramidDenoiseDirectional, PyramidDenoiseRangeKernel.
[[nodiscard]] Result PyramidDenoise(MemoryManager* memory, ConstPlane<u8> src, ConstPlane<u8> guide,
                                    Plane<u8> work, std::span<const float> strengths,
                                    int level1Variant, PyramidMode mode);

// With RangeWeightedLevelFilter at every level, whose stars reach `window` pixels, which is 1 to 3.
// `weight` has a byte for every 4 x 4 pixels (see blockFactor); none, {}, is the same as 64
// everywhere and cheaper. `dst` may be `src`.
// Also: PyramidDenoiseWeightedPlain, PyramidDenoiseWeightedMap.
[[nodiscard]] Result PyramidDenoiseWeighted(MemoryManager* memory, ConstPlane<u8> src,
                                            Plane<u8> dst, ConstPlane<u8> weight, int window,
                                            std::span<const float> strengths);

}  // namespace lowlux::gloaming
