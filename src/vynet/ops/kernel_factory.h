// The one device. It makes a net's planner and kernel objects, and knows which kernel class runs
// which layer.
#pragma once

#include "vynet/runtime/device.h"

namespace lowlux::vynet {

inline constexpr u32 kNeonBackendKey = 2;

// All nets share it, and it holds nothing.
extern const VynDevice kNeonDevice;

// kErrMemory if the arena is full.
Result mf_Vyn_Neon_CreatePlanner(const VynDevice* device, VynNet* net, Offset* planner);

// Gives the op's outputs the alignment that the kernels expect, and the op its kernel object.
// kErrArgument if it has one already; kErrMemory if no class serves its type and the data type of
// its last output, or if the arena is full.
Result mf_Vyn_Neon_CreateOpEnv(const VynDevice* device, VynNet* net, Offset op);

}  // namespace lowlux::vynet
