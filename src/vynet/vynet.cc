/*
 * Checks a model's image and weights, binds them with a workspace into a net that lives in the
 * caller's image block, and turns input and output numbers into ops for the runtime's functions.
 * Both init calls run checkModel before they write to the image, then attach weights and workspace
 * and end in bind. They differ in who owns the workspace, which a flag records for the release.
 * The device pointer marks a net as bound, and portOf answers 0 for a net without it.
 */
#include "vynet/vynet.h"

#include <cstring>

#include "vynet/ops/kernel_factory.h"
#include "vynet/runtime/memory/aligned_heap.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/planner.h"
#include "vynet/runtime/passes.h"
#include "vynet/runtime/ports.h"

namespace lowlux::vynet {
namespace {

// This backend is not part of the library, but its images have their workspace checked and cleared.
constexpr u32 kClearingBackendKey = 3;

// Copies the header out, because the block may not be aligned for it. The caller must know that
// the block is at least that long.
template <typename Header>
Header headerOf(const void* block) {
  Header header;
  std::memcpy(&header, block, sizeof(header));
  return header;
}

bool isOurFormat(const Version& version) {
  return version.major == kLibraryVersion.major && version.minor == kLibraryVersion.minor;
}

Result checkModel(VynNet** handle, const VynNet* net, u32 imageSize, const void* weights,
                  u32 weightsSize) {
  if (!handle || !net || !weights) return kErrArgument;
  // Both blocks must hold their headers before the headers are read; the full sizes, which stand
  // in the image, can be compared only at the end.
  if (imageSize < sizeof(VynNet) || weightsSize < sizeof(VynWeights)) return kErrMemory;
  const auto header = headerOf<VynWeights>(weights);
  if (!isOurFormat(net->version) || !isOurFormat(header.version)) return kErrMismatch;
  if (header.pairingId != net->pairingId) return kErrMismatch;
  return imageSize < net->imageSize || weightsSize < net->weightsSize ? kErrMemory : kOk;
}

void attachWeights(VynNet* net, const void* weights) {
  resetArena(net);
  // Bases are kept kBaseLead bytes before their block. Whoever wants the block's own address must
  // add the lead again, as mf_Vyn_Release does.
  net->weightsBase = reinterpret_cast<std::uintptr_t>(weights) - kBaseLead;
}

// A missing workspace is for the backend to report.
Result attachWorkspace(VynNet* net, void* workspace, u32 size) {
  const bool clears = net->backendKey == kClearingBackendKey;
  const auto address = reinterpret_cast<std::uintptr_t>(workspace);
  // The planned tensors begin at the aligned start, so the bytes skipped to reach it count against
  // the caller's size. If 8 bytes are skipped and the plan needs 100, the block must have 108.
  const auto start = roundUp(address, net->backendKey == kNeonBackendKey ? kWorkspaceAlignment : 1);
  const bool isShort =
      size < net->workspaceSize || size < start - address + plannedWorkspaceSize(net);
  // For the other backends a null workspace passes here whatever its size; mf_Vyn_Init refuses it
  // later if the net needs one.
  if (isShort && (workspace || clears)) return kErrMismatch;
  if (clears && !workspace && net->workspaceSize != 0) return kErrArgument;
  if (clears && workspace) std::memset(workspace, 0, size);
  net->workspaceBase = start - kBaseLead;
  // If the flag stayed, the release would free the caller's block.
  net->flags &= ~kOwnsWorkspace;  // which the copy of a bound image may have
  return kOk;
}

// From the binding to the release.
bool isBound(const VynNet* net) { return net && net->device; }

u64 neededWorkspace(VynNet* net) {
  return std::max<u64>(net->workspaceSize, plannedWorkspaceSize(net));
}

Result takeOwnWorkspace(VynNet* net) {
  // Cleared before the allocation, so that neither a failure nor a net that needs no workspace
  // leaves an old block for the release to free.
  net->workspaceBase = 0;
  net->flags &= ~kOwnsWorkspace;
  if (const u64 size = neededWorkspace(net)) {
    void* workspace = mf_Vyn_FastMalloc_Align16Byte(size);
    if (!workspace) return kErrMemory;
    net->workspaceBase = reinterpret_cast<std::uintptr_t>(workspace) - kBaseLead;
    net->flags |= kOwnsWorkspace;
  }
  return kOk;
}

Result bind(VynNet* net) {
  // Set before the binding, so that a net whose binding fails still counts as bound and can be
  // released.
  net->device = &kNeonDevice;
  return mf_Vyn_NetBind(net);
}

enum class Side { kInput, kOutput };

// The op behind an input or an output. Without one it is 0, and the functions for it do nothing or
// give a neutral value.
Offset portOf(VynNet* net, Side side, u32 index) {
  if (!isBound(net)) return 0;
  return side == Side::kInput ? mf_Vyn_GetInputOp(net, index) : mf_Vyn_GetOutputOp(net, index);
}

// The tensor that feeds an output, or null.
const VynTensor* outputTensorOf(VynNet* net, u32 index) {
  const Offset op = portOf(net, Side::kOutput, index);
  return op && Layer(net, op).inputCount() > 0 ? &Layer(net, op).input() : nullptr;
}

}  // namespace

u32 mf_Vyn_GetSize(const void* image, u32 code) {
  if (!image) return 0;
  const auto header = headerOf<VynNet>(image);
  if (code == kImageSize) return header.imageSize;
  if (code == kWeightsSize) return header.weightsSize;
  if (code == kWorkspaceSize) return header.workspaceSize;
  // The codes above are answered for an image of any backend, those below only for this one. The
  // last line yields 1 for a feature and 0 for an unknown code.
  if (header.backendKey != kNeonBackendKey) return 0;
  if (code == kBackendWorkspaceSize) return header.workspaceSize;
  return code == kBackendFeature1 || code == kBackendFeature2 || code == kBackendFeature4;
}

void mf_Vyn_GetVersion(Version* version) {
  if (version) *version = kLibraryVersion;
}

Result mf_Vyn_GetModelVersion(const void* image, const void* weights, Version* version) {
  if (!image || !weights || !version) return kErrArgument;
  const auto net = headerOf<VynNet>(image);
  const auto header = headerOf<VynWeights>(weights);
  // Compares the two with each other in all parts of the version, and not with the library, so it
  // also answers for a model that the init calls would refuse.
  if (net.version != header.version || net.pairingId != header.pairingId) return kErrMismatch;
  *version = net.version;
  return kOk;
}

Result mf_Vyn_Init(VynNet** handle, void* image, u32 imageSize, const void* weights,
                   u32 weightsSize, void* workspace, u32 workspaceSize, void* /*reserved*/) {
  auto* net = static_cast<VynNet*>(image);
  if (const Result result = checkModel(handle, net, imageSize, weights, weightsSize)) return result;
  // The workspace is checked before attachWeights resets the arena. Up to here a failure leaves
  // the handle untouched.
  if (const Result result = attachWorkspace(net, workspace, workspaceSize)) return result;
  attachWeights(net, weights);
  *handle = net;
  if (net->backendKey != kNeonBackendKey) return kErrNoBackend;
  // attachWorkspace has let the null pointer through. The handle is taken back, as nothing has
  // been bound that would need a release.
  if (!workspace && neededWorkspace(net) != 0) {
    *handle = nullptr;
    return kErrArgument;
  }
  return bind(net);
}

Result mf_Vyn_InitOwnWorkspace(VynNet** handle, void* image, u32 imageSize, const void* weights,
                               u32 weightsSize, void* /*reserved*/) {
  auto* net = static_cast<VynNet*>(image);
  if (const Result result = checkModel(handle, net, imageSize, weights, weightsSize)) return result;
  attachWeights(net, weights);
  *handle = net;
  if (net->backendKey != kNeonBackendKey) return kErrNoBackend;
  // The allocation follows the checks, so a refused model or backend leaves no memory to free. If
  // the binding then fails, the release frees it.
  if (const Result result = takeOwnWorkspace(net)) return result;
  return bind(net);
}

Result mf_Vyn_Forward(VynNet* net, void* externalData) {
  return isBound(net) ? mf_Vyn_NetForward(net, externalData) : kErrArgument;
}

Result mf_Vyn_Release(VynNet* net) {
  if (!isBound(net)) return kErrArgument;
  // Unbinding comes first, while the workspace still exists. Its result is returned, but a failure
  // does not stop the cleanup.
  const Result result = mf_Vyn_NetUnbind(net);
  if (net->flags & kOwnsWorkspace) {
    mf_Vyn_FastFree_Align16Byte(reinterpret_cast<void*>(net->workspaceBase + kBaseLead));
    net->flags &= ~kOwnsWorkspace;
    net->workspaceBase = 0;
  }
  // From here on the net counts as released, so a second call gets kErrArgument and frees nothing
  // twice.
  net->device = nullptr;
  return result;
}

Result mf_Vyn_Reserved17(VynNet* net, void* /*argument*/) {
  return isBound(net) ? kErrUnsupported : kErrArgument;
}

void mf_Vyn_SetInputBuffer(VynNet* net, u32 index, const void* data) {
  // The const is cast away for the runtime's signature; a pass reads the input buffers.
  mf_Vyn_NetSetInputBuffer(net, portOf(net, Side::kInput, index), const_cast<void*>(data));
}
void mf_Vyn_SetInputShape(VynNet* net, u32 index, const i32* dims) {
  mf_Vyn_NetSetInputShape(net, portOf(net, Side::kInput, index), dims);
}
void mf_Vyn_SetInputAlign(VynNet* net, u32 index, const i32* alignment) {
  mf_Vyn_NetSetInputAlign(net, portOf(net, Side::kInput, index), alignment);
}
void mf_Vyn_SetInputDataType(VynNet* net, u32 index, DataType type) {
  mf_Vyn_NetSetInputDataType(net, portOf(net, Side::kInput, index), type);
}
void mf_Vyn_SetInputLayout(VynNet* net, u32 index, Layout layout) {
  mf_Vyn_NetSetInputLayout(net, portOf(net, Side::kInput, index), layout);
}

float mf_Vyn_GetInputScale(VynNet* net, u32 index) {
  const Offset op = portOf(net, Side::kInput, index);
  // The neutral pair of scale 1 and zero point 0 maps a byte to itself: 1 * (q - 0) = q.
  return op ? Layer(net, op).params<InputParams>().scale : 1;
}
u32 mf_Vyn_GetInputZeroPoint(VynNet* net, u32 index) {
  const Offset op = portOf(net, Side::kInput, index);
  return op ? Layer(net, op).params<InputParams>().zeroPoint : 0;
}
int mf_Vyn_GetInputShape(VynNet* net, u32 index, i32* dims, int capacity) {
  return mf_Vyn_NetGetInputShape(net, portOf(net, Side::kInput, index), dims, capacity);
}

void mf_Vyn_SetOutputBuffer(VynNet* net, u32 index, void* data) {
  mf_Vyn_NetSetOutputBuffer(net, portOf(net, Side::kOutput, index), data);
}
void mf_Vyn_SetOutputShape(VynNet* net, u32 index, const i32* dims) {
  mf_Vyn_NetSetOutputShape(net, portOf(net, Side::kOutput, index), dims);
}
void mf_Vyn_SetOutputAlign(VynNet* net, u32 index, const i32* alignment) {
  mf_Vyn_NetSetOutputAlign(net, portOf(net, Side::kOutput, index), alignment);
}
void mf_Vyn_SetOutputDataType(VynNet* net, u32 index, DataType type) {
  mf_Vyn_NetSetOutputDataType(net, portOf(net, Side::kOutput, index), type);
}
void mf_Vyn_SetOutputLayout(VynNet* net, u32 index, Layout layout) {
  mf_Vyn_NetSetOutputLayout(net, portOf(net, Side::kOutput, index), layout);
}

float mf_Vyn_GetOutputScale(VynNet* net, u32 index) {
  // An input keeps these numbers in its parameters; for an output they come from the tensor that
  // feeds it.
  const VynTensor* written = outputTensorOf(net, index);
  return written ? written->scale : 1;
}
u32 mf_Vyn_GetOutputZeroPoint(VynNet* net, u32 index) {
  const VynTensor* written = outputTensorOf(net, index);
  return written ? written->zeroPoint : 0;
}
int mf_Vyn_GetOutputShape(VynNet* net, u32 index, i32* dims, int capacity) {
  const Offset op = portOf(net, Side::kOutput, index);
  // Brings the output shapes up to date with the input shapes set so far. Op 0 skips it, since the
  // net may then be null.
  if (op != 0) mf_Vyn_NetPrepare(net);
  return mf_Vyn_NetGetOutputShape(net, op, dims, capacity);
}

Result mf_Vyn_DeviceCreate(const VynDevice** device, u32 backendKey) {
  if (!device) return kErrArgument;
  if (backendKey != kNeonBackendKey) return kErrMemory;
  *device = &kNeonDevice;
  return kOk;
}

}  // namespace lowlux::vynet
