// The ten exported functions: null checks, the bypass switch, and the end of every exception.
#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <utility>

#include "api/front_end.h"
#include "api/handle.h"
#include "api/tuning.h"
#include "base/log.h"
#include "base/platform/platform.h"
#include "base/release.h"
#include "lowlux.h"

using namespace lowlux;

namespace {

constexpr const char* kBypassProperty = "persist.vendor.camera.corvane.lx.bypass";
constexpr const char* kDumpProperty = "persist.vendor.camera.corvane.lx.dump";

constexpr VersionInfo kVersion{
    .major = 3,
    .minor = 0,
    .build = LOWLUX_BUILD,
    .revision = LOWLUX_REVISION,
    .version = LOWLUX_MAKER "_LOWLUX_3.0." LOWLUX_BUILD_TEXT "_" LOWLUX_BUILD_TAG "_NORMAL",
    .buildDate = LOWLUX_BUILD_DATE,
    .legalNotice = LOWLUX_LEGAL_NOTICE};

// Set by every CRV_LX_Init, for all handles of the process.
std::atomic<bool> bypass = false;

// The caller may be written in C, and must not be ended by a mistake of ours.
template <typename Operation>
Result withoutExceptions(Operation operation) noexcept {
  try {
    return reportingOutOfMemory(operation);
  } catch (const std::exception& failure) {
    // The message is passed as an argument, not as the format, so a percent sign in it does no
    // harm.
    return refuse(kUnsupported, "%s", failure.what());
  }
}

template <typename Change>
Result changeSettings(ApiHandle* handle, Change change) {
  // Tested before the handle, so in bypass even a null handle gives kOk and nothing is stored.
  if (bypass) return kOk;
  if (!handle) return kInvalidArgument;
  // Held while the change runs. copySettings takes the same mutex, so a capture sees a setter's
  // change whole or not at all.
  const std::lock_guard lock(handle->settingsMutex);
  return change(handle->settings);
}

}  // namespace

int32_t CRV_LX_Init(uint32_t mode, ApiHandle** outHandle) {
  // The caller's pointer is cleared before anything can fail, so after a failed initialisation it
  // is null.
  if (!outHandle) return kInvalidArgument;
  *outHandle = nullptr;
  return withoutExceptions([&] {
    const bool bypassed = systemProperty(kBypassProperty) == "A";
    bypass = bypassed;
    // A bypass handle has no pool and no core context. It can outlive the bypass, since a later
    // CRV_LX_Init may switch that off for the whole process; ProcessFrames then refuses it.
    auto handle = bypassed ? std::make_unique<ApiHandle>() : CreateHandle(mode);
    // The unique_ptr still owns the handle here, so an exception frees it. Ownership passes to the
    // caller only with release().
    SetDumpConfig(*handle, systemProperty(kDumpProperty));
    *outHandle = handle.release();
    return kOk;
  });
}

int32_t CRV_LX_Uninit(ApiHandle** handle) {
  if (!handle || !*handle) return kInvalidArgument;
  // Clears the caller's pointer before the deletion, so a second call through the same variable
  // gives kInvalidArgument.
  delete std::exchange(*handle, nullptr);
  return kOk;
}

int32_t CRV_LX_Process(ApiHandle* handle, int32_t iso, const InputFrameList* frames,
                       ImageRecord* output, void* param) {
  // Bypass needs neither handle nor param, and copies frame 0 only. Missing frames or a missing
  // output count as success.
  if (bypass) return frames && output ? passThrough(frames->frames[0], *output) : kOk;
  if (!handle || !frames || !output || !param) {
    return refuse(kInvalidArgument, "CRV_LX_Process got a null argument");
  }
  // The output record goes in by value: a fused capture changes the caller's pixels but not the
  // record, whereas passThrough may change its pitches.
  return withoutExceptions([&] { return ProcessFrames(*handle, iso, *frames, *output); });
}

const VersionInfo* CRV_LX_GetVersion() { return &kVersion; }

int32_t CRV_LX_GetDefaultParam(DefaultParam* out, int32_t iso, uint32_t mode, uint32_t deviceId,
                               uint32_t processMode) {
  // In bypass the caller's struct is left untouched although the result is kOk.
  if (bypass) return kOk;
  if (!out) return kInvalidArgument;
  const CoreParams params = GetDefaultTuning(iso, mode, deviceId, processMode).params;
  *out = {params.lBrightness, params.lCurveContrast, params.lSharpness};
  return kOk;
}

int32_t CRV_LX_SetDeviceID(ApiHandle* handle, uint32_t deviceId) {
  return changeSettings(handle, [&](Settings& settings) {
    settings.deviceId = deviceId;
    return kOk;
  });
}

int32_t CRV_LX_SetProcessMode(ApiHandle* handle, uint32_t processMode) {
  return changeSettings(handle, [&](Settings& settings) {
    settings.processMode = processMode;
    return kOk;
  });
}

int32_t CRV_LX_SetFaceParam(ApiHandle* handle, const FaceParam* faces) {
  return changeSettings(handle, [&](Settings& settings) {
    // A null pointer leaves the stored faces as they were. To clear them, a caller passes a
    // FaceParam whose facenum is 0.
    return faces ? storeFaces(settings, *faces) : kInvalidArgument;
  });
}

int32_t CRV_LX_SetCallback(ApiHandle* handle, CRV_LX_Callback, void*) {
  return changeSettings(handle, [](Settings&) { return kOk; });
}

int32_t CRV_LX_SetLogLevel(int32_t) { return kOk; }
