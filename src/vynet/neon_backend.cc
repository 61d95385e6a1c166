/*
 * Connects the runtime to the kernels through two tables of functions, one for the device and one
 * for a net. Starting a net settles its workspace, attaches both tables, allocates the blobs and
 * binds the ops; release goes the other way. The accessors take the index of an input or output,
 * look up its op and pass the call on to the runtime. What has to be remembered, such as the
 * workspace's base and whether it must be freed, is kept in the net, not here.
 */
#include "vynet/neon_backend.h"

#include "vynet/ops/kernel_factory.h"
#include "vynet/runtime/memory/aligned_heap.h"
#include "vynet/runtime/memory/planner.h"
#include "vynet/runtime/passes.h"
#include "vynet/runtime/ports.h"
#include "vynet/vynet.h"

namespace lowlux::vynet {
namespace {

// All nets share one device. It holds nothing, and blobs stay where they are in the weights.
const VynDevice* mf_Vyn_Neon_GetDevice() {
  static constexpr VynDevice kDevice = {&kNeonDeviceInterface, kNeonBackendKey};
  return &kDevice;
}
void mf_Vyn_Neon_DestroyDevice(const VynDevice*) {}
Result mf_Vyn_Neon_AllocBlob(const VynDevice*, VynNet*, Offset) { return kOk; }
void mf_Vyn_Neon_FreeBlob(const VynDevice*, VynNet*, Offset) {}

// A planner without its planning list counts as a failure as well. `planner` is written only on
// success, and the delete is called with offset 0 when the object itself could not be made.
Result mf_Vyn_Neon_CreatePlanner(const VynDevice*, VynNet* net, Offset* planner) {
  const Offset made = mf_Vyn_NewObject(net, kClassIdFlag | kPlannerClass.id);
  if (made == 0 || objectAt<VynMemPlanner>(net, made).planningList == 0) {
    mf_Vyn_DeleteObject(net, made);
    return kErrMemory;
  }
  *planner = made;
  return kOk;
}

// The interface and the device are set before the runtime's passes run on the net. If the blobs
// fail, their error is returned and nothing is bound.
Result bind(VynNet* net) {
  net->netInterface = &kNeonNetInterface;
  net->device = mf_Vyn_Neon_GetDevice();
  if (const Result result = mf_Vyn_NetAllocBlobs(net)) return result;
  return mf_Vyn_NetBind(net);
}

// Takes the larger of the size recorded in the net and the size that the plan asks for, so that
// the workspace suffices for both.
u64 neededWorkspace(VynNet* net) {
  return std::max<u64>(net->workspaceSize, plannedWorkspaceSize(net));
}

// A null workspace is accepted when the net needs none. Otherwise the caller's handle is cleared
// and the net stays unbound.
Result mf_Vyn_Neon_Init(VynNet* net, VynNet** handle, void* workspace) {
  if (!workspace && neededWorkspace(net) != 0) {
    *handle = nullptr;
    return kErrArgument;
  }
  return bind(net);
}

Result mf_Vyn_Neon_InitOwnWorkspace(VynNet* net) {
  // Cleared first, so that a net that needs no workspace, or gets none, does not look like the
  // owner of one when it is released.
  net->workspaceBase = 0;
  net->flags &= ~kOwnsWorkspace;
  if (const u64 size = neededWorkspace(net)) {
    void* workspace = mf_Vyn_FastMalloc_Align16Byte(size);
    if (!workspace) return kErrMemory;
    // The base lies kBaseLead bytes before the block. Release has to add the same lead again to
    // free the address that was allocated.
    net->workspaceBase = reinterpret_cast<std::uintptr_t>(workspace) - kBaseLead;
    net->flags |= kOwnsWorkspace;
  }
  return bind(net);
}

constexpr auto mf_Vyn_Neon_Forward = mf_Vyn_NetForward;

// Each step runs even if one before it failed. Of two errors, that of the unbinding is returned.
Result mf_Vyn_Neon_Release(VynNet* net) {
  const Result unbound = mf_Vyn_NetUnbind(net);
  const Result freed = mf_Vyn_NetFreeBlobs(net);
  net->device->interface->destroyDevice(net->device);
  // Only a block from mf_Vyn_Neon_InitOwnWorkspace is freed; one that the caller lent carries no
  // flag. Clearing the flag and the base keeps the block from being freed twice.
  if (net->flags & kOwnsWorkspace) {
    mf_Vyn_FastFree_Align16Byte(reinterpret_cast<void*>(net->workspaceBase + kBaseLead));
    net->flags &= ~kOwnsWorkspace;
    net->workspaceBase = 0;
  }
  net->netInterface = nullptr;
  return unbound != kOk ? unbound : freed;
}

Result mf_Vyn_Neon_Unsupported(VynNet*, void*) { return kErrUnsupported; }

u32 mf_Vyn_Neon_GetProperty(const VynNet* net, u32 code) {
  if (code == kBackendWorkspaceSize) return net->workspaceSize;
  // The three features answer 1, and an unknown code answers 0 instead of an error.
  return code == kBackendFeature1 || code == kBackendFeature2 || code == kBackendFeature4;
}

// An operation on an op, for the op with that index.
template <auto kFindOp, auto kOperation, typename... Arguments>
auto at(VynNet* net, u32 index, Arguments... arguments) {
  // The op found is passed on without a test, so an operation has to cope with what the lookup
  // gives for a bad index.
  return kOperation(net, kFindOp(net, index), arguments...);
}
// Spelling out the argument types picks one instance, a plain function whose address can stand in
// the table of the net.
template <auto kOperation, typename... Arguments>
constexpr auto atInput = at<mf_Vyn_GetInputOp, kOperation, Arguments...>;
template <auto kOperation, typename... Arguments>
constexpr auto atOutput = at<mf_Vyn_GetOutputOp, kOperation, Arguments...>;

constexpr auto mf_Vyn_Neon_SetInputBuffer = atInput<mf_Vyn_NetSetInputBuffer, void*>;
constexpr auto mf_Vyn_Neon_SetInputShape = atInput<mf_Vyn_NetSetInputShape, const i32*>;
constexpr auto mf_Vyn_Neon_SetInputAlign = atInput<mf_Vyn_NetSetInputAlign, const i32*>;
constexpr auto mf_Vyn_Neon_SetInputDataType = atInput<mf_Vyn_NetSetInputDataType, DataType>;
constexpr auto mf_Vyn_Neon_SetInputLayout = atInput<mf_Vyn_NetSetInputLayout, Layout>;
constexpr auto mf_Vyn_Neon_GetInputShape = atInput<mf_Vyn_NetGetInputShape, i32*, int>;
constexpr auto mf_Vyn_Neon_SetOutputBuffer = atOutput<mf_Vyn_NetSetOutputBuffer, void*>;
constexpr auto mf_Vyn_Neon_SetOutputShape = atOutput<mf_Vyn_NetSetOutputShape, const i32*>;
constexpr auto mf_Vyn_Neon_SetOutputAlign = atOutput<mf_Vyn_NetSetOutputAlign, const i32*>;
constexpr auto mf_Vyn_Neon_SetOutputDataType = atOutput<mf_Vyn_NetSetOutputDataType, DataType>;
constexpr auto mf_Vyn_Neon_SetOutputLayout = atOutput<mf_Vyn_NetSetOutputLayout, Layout>;

// Unlike an input's shape, an output's is read only after mf_Vyn_NetPrepare has run on the net.
int mf_Vyn_Neon_GetOutputShape(VynNet* net, u32 index, i32* dims, int capacity) {
  mf_Vyn_NetPrepare(net);
  return mf_Vyn_NetGetOutputShape(net, mf_Vyn_GetOutputOp(net, index), dims, capacity);
}

// Null if no input has that index. The pointer leads into the op's own parameters, so nothing is
// copied.
const InputParams* inputAt(VynNet* net, u32 index) {
  const Offset op = mf_Vyn_GetInputOp(net, index);
  return op ? &Layer(net, op).params<InputParams>() : nullptr;
}

// The tensor that feeds an output.
const VynTensor* outputAt(VynNet* net, u32 index) {
  const Offset op = mf_Vyn_GetOutputOp(net, index);
  // An output op without inputs has no tensor to describe and gives null, like an index without an
  // op.
  return op && Layer(net, op).inputCount() > 0 ? &Layer(net, op).input() : nullptr;
}

// An index without a port gets scale 1, and zeroPointOf gives it 0. Together they map a stored
// value to itself.
template <auto kFind>
float scaleOf(VynNet* net, u32 index) {
  const auto* port = kFind(net, index);
  return port ? port->scale : 1;
}

template <auto kFind>
u32 zeroPointOf(VynNet* net, u32 index) {
  const auto* port = kFind(net, index);
  return port ? port->zeroPoint : 0;
}

constexpr auto mf_Vyn_Neon_GetInputScale = scaleOf<inputAt>;
constexpr auto mf_Vyn_Neon_GetInputZeroPoint = zeroPointOf<inputAt>;
constexpr auto mf_Vyn_Neon_GetOutputScale = scaleOf<outputAt>;
constexpr auto mf_Vyn_Neon_GetOutputZeroPoint = zeroPointOf<outputAt>;

}  // namespace

// Entries are matched to the fields by position, so their order here must follow the declaration
// of the struct. The same holds for the table of the net.
const VynDeviceInterface kNeonDeviceInterface = {
    mf_Vyn_Neon_GetDevice, mf_Vyn_Neon_DestroyDevice, mf_Vyn_Neon_AllocBlob,
    mf_Vyn_Neon_FreeBlob,  mf_Vyn_Neon_CreatePlanner, mf_Vyn_Neon_CreateOpEnv,
    findKernelClass};

const VynNetInterface kNeonNetInterface = {
    mf_Vyn_Neon_Init,
    mf_Vyn_Neon_InitOwnWorkspace,
    mf_Vyn_Neon_Forward,
    mf_Vyn_Neon_Release,
    mf_Vyn_Neon_Unsupported,
    mf_Vyn_Neon_GetProperty,
    {mf_Vyn_Neon_SetInputBuffer, mf_Vyn_Neon_SetInputShape, mf_Vyn_Neon_SetInputAlign,
     mf_Vyn_Neon_SetInputDataType, mf_Vyn_Neon_SetInputLayout, mf_Vyn_Neon_GetInputScale,
     mf_Vyn_Neon_GetInputZeroPoint, mf_Vyn_Neon_GetInputShape},
    {mf_Vyn_Neon_SetOutputBuffer, mf_Vyn_Neon_SetOutputShape, mf_Vyn_Neon_SetOutputAlign,
     mf_Vyn_Neon_SetOutputDataType, mf_Vyn_Neon_SetOutputLayout, mf_Vyn_Neon_GetOutputScale,
     mf_Vyn_Neon_GetOutputZeroPoint, mf_Vyn_Neon_GetOutputShape}};

}  // namespace lowlux::vynet
