// What the kernels hand to the runtime: their classes, and a device that makes objects of them.
#pragma once

#include "vynet/runtime/layer.h"
#include "vynet/runtime/objects.h"

namespace lowlux::vynet {

// A kernel class. Kernels keep no state, so there is nothing to prepare or to unbind.
struct VynOpEnvClass : VynClass {
  static constexpr ClassKind kKind = ClassKind::kOpEnv;

  // The least that the op must have.
  struct Needs {
    int inputs = 1;
    int outputs = 1;
    int blobs = 0;
    int inputLength = 1;  // along C, H and W
  };

  Result (*forward)(const Layer& layer);
  Needs needs;
};

struct VynDeviceInterface {
  Result (*createPlanner)(const VynDevice* device, VynNet* net, Offset* planner);
  Result (*createOpEnv)(const VynDevice* device, VynNet* net, Offset op);
  const VynOpEnvClass* (*findKernelClass)(u32 id);
};

struct VynDevice {
  const VynDeviceInterface* interface;
  u32 backendKey;
};

}  // namespace lowlux::vynet
