#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/memory/memory_pool.h"
#include "base/result.h"
#include "pipelines/dispatcher.h"

namespace lowlux {

// What the setters store.
struct Settings {
  u32 deviceId = 0;
  u32 processMode = 0;
  std::array<FaceRect, CRV_LX_MAX_FACES> faceRects{};
  std::array<i32, CRV_LX_MAX_FACES> faceOrients{};
  int faceCount = 0;  // a caller's negative count is kept, for the pipeline to judge
};

}  // namespace lowlux

// What a camera process holds between captures. Outside the namespace, as lowlux.h declares it.
struct ApiHandle {
  // A handle made in bypass has neither, and no device.
  std::optional<lowlux::MemoryPool> pool;
  std::optional<lowlux::FusionCoreContext> coreContext;

  uint32_t initMode = 0;
  std::string dumpFolder;  // empty: no dumps

  // Setters may run during a capture, which therefore works on a copy.
  mutable std::mutex settingsMutex;
  lowlux::Settings settings;
};

namespace lowlux {

// A handle with its pool and core context. Throws std::bad_alloc.
std::unique_ptr<ApiHandle> CreateHandle(u32 mode);

// Turns dumps on or off by the value of the dump property.
void SetDumpConfig(ApiHandle& handle, std::string_view property);

Settings copySettings(const ApiHandle& handle);

// Keeps the first ten faces. kInvalidArgument, with nothing stored, when their arrays are missing.
[[nodiscard]] Result storeFaces(Settings& settings, const FaceParam& faces);

// Points into the settings.
FaceList facesOf(const Settings& settings);

}  // namespace lowlux
