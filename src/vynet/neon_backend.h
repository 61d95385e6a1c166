// The one backend: the runtime's passes with the kernels of ops/, on the calling thread.
#pragma once

#include "vynet/runtime/backend.h"

namespace lowlux::vynet {

inline constexpr u32 kNeonBackendKey = 2;

extern const VynNetInterface kNeonNetInterface;
extern const VynDeviceInterface kNeonDeviceInterface;

}  // namespace lowlux::vynet
