// Optical flow for every pixel of a region, by dense inverse search: patches of the reference are
// found in the frame and their flows blended, level by level from coarse to fine, all in integers.
//
// Nothing holds a patch to its starting flow, and a neighbour's is taken for any gain in cost. So
// where the picture shows only noise, the flow drifts by pixels.
#pragma once

#include <vector>

#include "base/result.h"
#include "gloaming/align/dense/dense_level.h"
#include "gloaming/align/types/align_matrix.h"

namespace lowlux::gloaming::align {

// The reference's side. Once set up it is only read, by any number of frames at a time.
struct DenseFlowContext {
  int finestScale = 0;  // the last level searched, if the reference has that many
  int patchStride = kPatchStride;
  int descentIterations = 16;          // of a patch on one level, both passes together
  std::vector<ReferenceLevel> levels;  // finest first

  int finestLevel() const { return std::min(finestScale, static_cast<int>(levels.size()) - 1); }
  Size regionSize() const { return levels[finestLevel()].patches.size(); }
};

// By the size at which the search ends.
enum class DensePreset { kFullSize = 0, kQuarterSize = 1, kHalfSize = 2 };

inline void DenseFlowContextInit(DenseFlowContext& context) { context = {}; }
// After either of these the context has to be set up anew.
void DenseFlowSetPreset(DenseFlowContext& context, DensePreset preset);
inline void DenseFlowRelease(DenseFlowContext& context) { context.levels.clear(); }

// Up to five levels, none smaller than a patch. kInvalidArgument when the reference itself is.
[[nodiscard]] Result DenseFlowSetup(DenseFlowContext& context, MemoryManager* memory,
                                    ConstPlane<u8> reference);

// The flow from the reference into a frame of its size, in pixels. It starts as `modelFlow` and is
// refined in the cells where `region`, of at least the context's regionSize(), is 255. A search
// that ends on a coarser level is enlarged, without interpolation.
OwnedPlane<Point<float>> DenseFlowFrame(const DenseFlowContext& context, MemoryManager* memory,
                                        ConstPlane<u8> frame, ConstPlane<Point<float>> modelFlow,
                                        ConstPlane<u8> region);

// The frame's levels, each with its margin.
AlignMatrixArray DenseFramePyramid(const DenseFlowContext& context, MemoryManager* memory,
                                   ConstPlane<u8> frame);

// Factor 1 copies, repeating the last row and column into a larger `dst`; factor 2 is
// HalfDownReplicate. There are no others.
void DenseResize(ConstPlane<u8> src, Plane<u8> dst, int factor);

// Two planes of one size become the x and the y of a flow.
inline void InterleaveFlowPlanes(ConstPlane<float> x, ConstPlane<float> y,
                                 Plane<Point<float>> flow) {
  mapSamples(
      flow,
      [](float dx, float dy) {
        return Point<float>{dx, dy};
      },
      x, y);
}

// 255 where any of the 3 x 3 samples around (2x, 2y) is set.
void MaskHalveOr(ConstPlane<u8> src, Plane<u8> dst);

// Carries a flow to the next finer level, but only to the corners of its patches and its last row
// and column.
void UpsampleFlowGrid(ConstPlane<FixedFlow> coarse, Plane<FixedFlow> fine);

}  // namespace lowlux::gloaming::align
