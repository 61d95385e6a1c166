#include "vynet/vynet.h"

#include <cstring>

#include "vynet/neon_backend.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/planner.h"

namespace lowlux::vynet {
namespace {

// This backend is not part of the library, but its images have their workspace checked and cleared.
constexpr u32 kClearingBackendKey = 3;

const VynNetInterface* findBackend(u32 key) {
  return key == kNeonBackendKey ? &kNeonNetInterface : nullptr;
}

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
  if (imageSize < sizeof(VynNet) || weightsSize < sizeof(VynWeights)) return kErrMemory;
  const auto header = headerOf<VynWeights>(weights);
  if (!isOurFormat(net->version) || !isOurFormat(header.version)) return kErrMismatch;
  if (header.pairingId != net->pairingId) return kErrMismatch;
  return imageSize < net->imageSize || weightsSize < net->weightsSize ? kErrMemory : kOk;
}

void attachWeights(VynNet* net, const void* weights) {
  resetArena(net);
  net->weightsBase = reinterpret_cast<std::uintptr_t>(weights) - kBaseLead;
}

// A missing workspace is for the backend to report.
Result attachWorkspace(VynNet* net, void* workspace, u32 size) {
  const bool clears = net->backendKey == kClearingBackendKey;
  const auto address = reinterpret_cast<std::uintptr_t>(workspace);
  const auto start = roundUp(address, net->backendKey == kNeonBackendKey ? kWorkspaceAlignment : 1);
  const bool isShort =
      size < net->workspaceSize || size < start - address + plannedWorkspaceSize(net);
  if (isShort && (workspace || clears)) return kErrMismatch;
  if (clears && !workspace && net->workspaceSize != 0) return kErrArgument;
  if (clears && workspace) std::memset(workspace, 0, size);
  net->workspaceBase = start - kBaseLead;
  return kOk;
}

// Stands in for the backend of a null or released net.
template <typename Return, int kValue, typename... Arguments>
Return just(Arguments...) {
  return static_cast<Return>(kValue);
}
constexpr VynNetInterface::Ports kNoPorts = {just<void, 0>, just<void, 0>, just<void, 0>,
                                             just<void, 0>, just<void, 0>, just<float, 1>,
                                             just<u32, 0>,  just<int, 0>};
constexpr VynNetInterface kUnbound = {.init = nullptr,
                                      .initOwnWorkspace = nullptr,
                                      .forward = just<Result, kErrArgument>,
                                      .release = just<Result, kErrArgument>,
                                      .reserved = just<Result, kErrArgument>,
                                      .getProperty = nullptr,
                                      .inputs = kNoPorts,
                                      .outputs = kNoPorts};

const VynNetInterface& backendOf(const VynNet* net) {
  return net && net->netInterface ? *net->netInterface : kUnbound;
}

}  // namespace

u32 mf_Vyn_GetSize(const void* image, u32 code) {
  if (!image) return 0;
  const auto header = headerOf<VynNet>(image);
  if (code == kImageSize) return header.imageSize;
  if (code == kWeightsSize) return header.weightsSize;
  if (code == kWorkspaceSize) return header.workspaceSize;
  const VynNetInterface* backend = findBackend(header.backendKey);
  return backend ? backend->getProperty(&header, code) : 0;
}

void mf_Vyn_GetVersion(Version* version) {
  if (version) *version = kLibraryVersion;
}

Result mf_Vyn_GetModelVersion(const void* image, const void* weights, Version* version) {
  if (!image || !weights || !version) return kErrArgument;
  const auto net = headerOf<VynNet>(image);
  const auto header = headerOf<VynWeights>(weights);
  if (net.version != header.version || net.pairingId != header.pairingId) return kErrMismatch;
  *version = net.version;
  return kOk;
}

Result mf_Vyn_Init(VynNet** handle, void* image, u32 imageSize, const void* weights,
                   u32 weightsSize, void* workspace, u32 workspaceSize, void* /*reserved*/) {
  auto* net = static_cast<VynNet*>(image);
  if (const Result result = checkModel(handle, net, imageSize, weights, weightsSize)) return result;
  if (const Result result = attachWorkspace(net, workspace, workspaceSize)) return result;
  attachWeights(net, weights);
  *handle = net;
  const VynNetInterface* backend = findBackend(net->backendKey);
  return backend ? backend->init(net, handle, workspace) : kErrNoBackend;
}

Result mf_Vyn_InitOwnWorkspace(VynNet** handle, void* image, u32 imageSize, const void* weights,
                               u32 weightsSize, void* /*reserved*/) {
  auto* net = static_cast<VynNet*>(image);
  if (const Result result = checkModel(handle, net, imageSize, weights, weightsSize)) return result;
  attachWeights(net, weights);
  *handle = net;
  const VynNetInterface* backend = findBackend(net->backendKey);
  return backend ? backend->initOwnWorkspace(net) : kErrNoBackend;
}

Result mf_Vyn_Forward(VynNet* net, void* externalData) {
  return backendOf(net).forward(net, externalData);
}

Result mf_Vyn_Release(VynNet* net) { return backendOf(net).release(net); }

Result mf_Vyn_Reserved17(VynNet* net, void* argument) {
  return backendOf(net).reserved(net, argument);
}

void mf_Vyn_SetInputBuffer(VynNet* net, u32 index, const void* data) {
  backendOf(net).inputs.setBuffer(net, index, const_cast<void*>(data));
}
void mf_Vyn_SetInputShape(VynNet* net, u32 index, const i32* dims) {
  backendOf(net).inputs.setShape(net, index, dims);
}
void mf_Vyn_SetInputAlign(VynNet* net, u32 index, const i32* alignment) {
  backendOf(net).inputs.setAlign(net, index, alignment);
}
void mf_Vyn_SetInputDataType(VynNet* net, u32 index, DataType type) {
  backendOf(net).inputs.setDataType(net, index, type);
}
void mf_Vyn_SetInputLayout(VynNet* net, u32 index, Layout layout) {
  backendOf(net).inputs.setLayout(net, index, layout);
}
float mf_Vyn_GetInputScale(VynNet* net, u32 index) {
  return backendOf(net).inputs.getScale(net, index);
}
u32 mf_Vyn_GetInputZeroPoint(VynNet* net, u32 index) {
  return backendOf(net).inputs.getZeroPoint(net, index);
}
int mf_Vyn_GetInputShape(VynNet* net, u32 index, i32* dims, int capacity) {
  return backendOf(net).inputs.getShape(net, index, dims, capacity);
}

void mf_Vyn_SetOutputBuffer(VynNet* net, u32 index, void* data) {
  backendOf(net).outputs.setBuffer(net, index, data);
}
void mf_Vyn_SetOutputShape(VynNet* net, u32 index, const i32* dims) {
  backendOf(net).outputs.setShape(net, index, dims);
}
void mf_Vyn_SetOutputAlign(VynNet* net, u32 index, const i32* alignment) {
  backendOf(net).outputs.setAlign(net, index, alignment);
}
void mf_Vyn_SetOutputDataType(VynNet* net, u32 index, DataType type) {
  backendOf(net).outputs.setDataType(net, index, type);
}
void mf_Vyn_SetOutputLayout(VynNet* net, u32 index, Layout layout) {
  backendOf(net).outputs.setLayout(net, index, layout);
}
float mf_Vyn_GetOutputScale(VynNet* net, u32 index) {
  return backendOf(net).outputs.getScale(net, index);
}
u32 mf_Vyn_GetOutputZeroPoint(VynNet* net, u32 index) {
  return backendOf(net).outputs.getZeroPoint(net, index);
}
int mf_Vyn_GetOutputShape(VynNet* net, u32 index, i32* dims, int capacity) {
  return backendOf(net).outputs.getShape(net, index, dims, capacity);
}

Result mf_Vyn_DeviceCreate(const VynDevice** device, u32 backendKey) {
  if (!device) return kErrArgument;
  if (backendKey != kNeonBackendKey) return kErrMemory;
  *device = kNeonDeviceInterface.getDevice();
  return kOk;
}

}  // namespace lowlux::vynet
