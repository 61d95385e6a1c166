// What a backend hands to the runtime: a device with its kernel classes, and the functions behind
// the library's entry points.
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
  // So many words behind the class word are offsets in the planner's range, until binding makes
  // them offsets in the workspace.
  int scratchOffsets;
};

struct VynDeviceInterface {
  const VynDevice* (*getDevice)();
  void (*destroyDevice)(const VynDevice* device);
  Result (*allocBlob)(const VynDevice* device, VynNet* net, Offset tensor);
  void (*freeBlob)(const VynDevice* device, VynNet* net, Offset tensor);
  Result (*createPlanner)(const VynDevice* device, VynNet* net, Offset* planner);
  Result (*createOpEnv)(const VynDevice* device, VynNet* net, Offset op);
  const VynOpEnvClass* (*findKernelClass)(u32 id);
};

struct VynDevice {
  const VynDeviceInterface* interface;
  u32 backendKey;
};

// vynet.h says what each one does.
struct VynNetInterface {
  // For the inputs, or for the outputs.
  struct Ports {
    void (*setBuffer)(VynNet* net, u32 index, void* data);
    void (*setShape)(VynNet* net, u32 index, const i32* dims);
    void (*setAlign)(VynNet* net, u32 index, const i32* alignment);
    void (*setDataType)(VynNet* net, u32 index, DataType type);
    void (*setLayout)(VynNet* net, u32 index, Layout layout);
    float (*getScale)(VynNet* net, u32 index);
    u32 (*getZeroPoint)(VynNet* net, u32 index);
    int (*getShape)(VynNet* net, u32 index, i32* dims, int capacity);
  };

  Result (*init)(VynNet* net, VynNet** handle, void* workspace);
  Result (*initOwnWorkspace)(VynNet* net);
  Result (*forward)(VynNet* net, void* externalData);
  Result (*release)(VynNet* net);
  Result (*reserved)(VynNet* net, void* argument);
  u32 (*getProperty)(const VynNet* net, u32 code);
  Ports inputs;
  Ports outputs;
};

}  // namespace lowlux::vynet
