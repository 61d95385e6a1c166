// The door through which the front end reaches the pipelines.
#pragma once

#include "base/geometry.h"
#include "base/memory/memory_manager.h"
#include "base/result.h"
#include "pipelines/request.h"

namespace lowlux {

// The init flag that sends bursts through pipeline A; any other sends them through pipeline B.
inline constexpr u32 kInitPipelineA = 512;

// All that outlasts a capture. It owns nothing.
struct FusionCoreContext {
  MemoryManager* memory = nullptr;
  u32 initFlag = 0;
};

constexpr FusionCoreContext createCoreContext(MemoryManager* memory, u32 initFlag) {
  return {memory, initFlag};
}

const VersionInfo& getCoreVersion();

// Fuses the frames into the pixels of `output`, an image of their format and size. Tuning out of
// range and bad faces give kInvalidArgument before a pixel is written; `params` may come back
// corrected (see validation.h).
// With `cropRectOut` a burst's picture is left uncropped, and its valid part is reported instead;
// pipeline A then also leaves `output` at the rounded size that it works in. The exported functions
// never ask for that.
[[nodiscard]] Result runFusionPipeline(const FusionCoreContext& context, const FrameList& list,
                                       ImageRecord& output, CoreParams& params,
                                       const FaceList& faces, Rect* cropRectOut = nullptr);

}  // namespace lowlux
