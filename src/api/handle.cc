/*
 * Builds the handle that lives across captures and moves settings in and out of it. Setters write
 * under settingsMutex, and a capture takes its own copy through copySettings. storeFaces takes no
 * lock itself, so its caller must hold the mutex when the settings belong to a shared handle.
 */
#include "api/handle.h"

#include <algorithm>

namespace lowlux {
namespace {

// 300 MiB, or 314,572,800 bytes, which still fits the int in which the shift is computed.
constexpr std::size_t kPoolBytes = 300 << 20;
constexpr u32 kPipelineAMode = 1;
constexpr u32 kDefaultDevice = 2;

}  // namespace

std::unique_ptr<ApiHandle> CreateHandle(u32 mode) {
  auto handle = std::make_unique<ApiHandle>();
  handle->pool.emplace(nullptr, kPoolBytes);
  // Needs the pool's manager, so the pool is made first. ApiHandle declares them in the same
  // order, so the context is destroyed before the pool.
  handle->coreContext =
      createCoreContext(handle->pool->manager(), mode == kPipelineAMode ? kInitPipelineA : 0);
  handle->initMode = mode;
  handle->settings.deviceId = kDefaultDevice;
  return handle;
}

void SetDumpConfig(ApiHandle& handle, std::string_view property) {
  // Any other value, an unset property included, turns dumps off.
  handle.dumpFolder = property == "A"   ? "/data/vendor/camera/lowlux"
                      : property == "B" ? "/sdcard/DCIM/Camera/lowlux"
                                        : "";
}

Settings copySettings(const ApiHandle& handle) {
  const std::lock_guard lock(handle.settingsMutex);
  return handle.settings;
}

Result storeFaces(Settings& settings, const FaceParam& faces) {
  // Only the upper end is capped: 12 becomes 10, while -1 stays -1 and skips the copying below.
  const int count = std::min<int>(faces.facenum, CRV_LX_MAX_FACES);
  if (count > 0) {
    if (!faces.rects || !faces.orients) return kInvalidArgument;
    std::copy_n(faces.rects, count, settings.faceRects.begin());
    std::copy_n(faces.orients, count, settings.faceOrients.begin());
  }
  settings.faceCount = count;
  return kOk;
}

FaceList facesOf(const Settings& settings) {
  return {settings.faceCount, settings.faceOrients.data(), settings.faceRects.data()};
}

}  // namespace lowlux
