// The built-in tuning, chosen by init mode, device, process mode and ISO band.
#pragma once

#include "pipelines/request.h"

namespace lowlux {

// The tuning of one capture, and what it was picked for.
struct TuningRecord {
  CoreParams params{};
  i32 lISO = 0;
  i32 lProcessMode = 0;
};

constexpr bool isKnownDevice(u32 deviceId) { return deviceId == 1 || deviceId == 2; }

// All zeros for a mode other than 0, 1 and 2, or an unknown device.
TuningRecord GetDefaultTuning(i32 iso, u32 mode, u32 deviceId, u32 processMode);

}  // namespace lowlux
