#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/memory/memory_pool.h"
#include "base/result.h"
#include "pipelines/dispatcher.h"

// What a camera process holds between captures. Outside the namespace, as lowlux.h declares it.
struct ApiHandle {
  // A handle made in bypass has neither, and no device.
  std::optional<lowlux::MemoryPool> pool;
  std::optional<lowlux::FusionCoreContext> coreContext;

  uint32_t initMode = 0;
  uint32_t deviceId = 0;
  uint32_t processMode = 0;
  std::string dumpFolder;  // empty: no dumps

  std::array<FaceRect, CRV_LX_MAX_FACES> faceRects{};
  std::array<int32_t, CRV_LX_MAX_FACES> faceOrients{};
  int faceCount = 0;  // a caller's negative count is kept, for the pipeline to judge
};

namespace lowlux {

// A handle with its pool and core context. Throws std::bad_alloc.
std::unique_ptr<ApiHandle> CreateHandle(u32 mode);

// Turns dumps on or off by the value of the dump property.
void SetDumpConfig(ApiHandle& handle, std::string_view property);

// Keeps the first ten faces. kInvalidArgument, with nothing stored, when their arrays are missing.
[[nodiscard]] Result storeFaces(ApiHandle& handle, const FaceParam& faces);

// Points into the handle.
FaceList facesOf(const ApiHandle& handle);

}  // namespace lowlux
