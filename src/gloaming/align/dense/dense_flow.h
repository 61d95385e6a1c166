// Optical flow for every pixel of a region, by dense inverse search: patches of the reference are
// found in the frame and their flows blended, level by level from coarse to fine, all in integers.
#pragma once

#include <vector>

#include "base/result.h"
#include "gloaming/align/dense/dense_level.h"
#include "gloaming/align/types/align_matrix.h"

namespace lowlux::gloaming::align {

// The reference's side. Once set up it is only read, by any number of frames at a time.
struct DenseFlowContext {
  int descentIterations = 12;          // of a patch on one level, both passes together
  std::vector<ReferenceLevel> levels;  // finest first
};

// Up to five levels, none smaller than a patch. kInvalidArgument when the reference itself is.
[[nodiscard]] Result DenseFlowSetup(DenseFlowContext& context, MemoryManager* memory,
                                    ThreadPool* pool, ConstPlane<u8> reference);

// The flow from the reference into a frame of its size, in pixels. It starts as `modelFlow` and is
// refined in the cells where `region`, which has a sample for each, is 255.
OwnedPlane<Point<float>> DenseFlowFrame(const DenseFlowContext& context, MemoryManager* memory,
                                        ThreadPool* pool, ConstPlane<u8> frame,
                                        ConstPlane<Point<float>> modelFlow, ConstPlane<u8> region);

// The frame's levels, each with its margin.
AlignMatrixArray DenseFramePyramid(const DenseFlowContext& context, MemoryManager* memory,
                                   ThreadPool* pool, ConstPlane<u8> frame);

// 255 where any of the 3 x 3 samples around (2x, 2y) is set.
void MaskHalveOr(ConstPlane<u8> src, Plane<u8> dst);

// Carries a flow to the next finer level, but only to the corners of its patches and its last row
// and column.
void UpsampleFlowGrid(ConstPlane<FixedFlow> coarse, Plane<FixedFlow> fine);

}  // namespace lowlux::gloaming::align
