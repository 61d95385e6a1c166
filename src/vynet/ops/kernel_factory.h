// Which kernel class runs which layer.
#pragma once

#include "vynet/runtime/backend.h"

namespace lowlux::vynet {

// Null if there is none.
const VynOpEnvClass* findKernelClass(u32 id);

// Gives the op's outputs the alignment that the kernels expect, and the op its kernel object.
// kErrArgument if it has one already; kErrMemory if no class serves its type and the data type of
// its last output, or if the arena is full.
Result mf_Vyn_Neon_CreateOpEnv(const VynDevice* device, VynNet* net, Offset op);

}  // namespace lowlux::vynet
