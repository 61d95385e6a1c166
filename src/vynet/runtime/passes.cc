#include "vynet/runtime/passes.h"

#include <cstring>
#include <exception>

#include "base/log.h"
#include "vynet/runtime/device.h"
#include "vynet/runtime/layer_classes.h"
#include "vynet/runtime/memory/planner.h"

namespace lowlux::vynet {
namespace {

constexpr u32 kAnyChange = kInputsChanged | kOutputsChanged | kShapesChanged;

// Far below that of any bytes. The kernels subtract zero points in 32 bits.
constexpr i32 kLowestZeroPoint = -(1 << 24);

std::array<VynList*, 3> opLists(VynNet* net) {
  return {&net->inputOps, &net->middleOps, &net->outputOps};
}

template <typename Visit>
Result forEachOp(VynNet* net, Visit visit) {
  for (const VynList* list : opLists(net)) {
    for (const Offset op : elementsOf(net, *list)) {
      if (const Result result = visit(Layer(net, op))) return result;
    }
  }
  return kOk;
}

const VynOpEnvClass* kernelOf(const Layer& layer) {
  return classOf<VynOpEnvClass>(layer.net(), layer.op().opEnv);
}

i64 plannedSizeOf(VynTensor tensor) {
  tensor.dims = tensor.planned;
  return byteSizeOf(tensor);
}

// Whether a tensor that has been placed lies in the workspace, with all its planned size.
bool liesInWorkspace(VynNet* net, const VynTensor& tensor) {
  const i64 room = plannedWorkspaceSize(net);
  const std::uintptr_t start = net->workspaceBase + kBaseLead;
  const i64 place = static_cast<i64>(reinterpret_cast<std::uintptr_t>(tensor.data) - start);
  return place >= 0 && volumeOf(tensor.planned) <= room && place + plannedSizeOf(tensor) <= room;
}

// The places of the tensors are fixed, so an input may shrink, but not grow.
bool inputsFitPlan(VynNet* net) {
  for (const Offset op : elementsOf(net, net->inputOps)) {
    const Layer layer(net, op);
    if (layer.outputCount() == 0 || !layer.output().data) continue;
    for (int axis = 0; axis < kAxisCount; ++axis) {
      if (layer.params<UserBuffer>().dims[axis] > layer.output().planned[axis]) return false;
    }
  }
  return true;
}

bool isUsable(const VynTensor& tensor, i32 leastLength) {
  const Dimensions& dims = tensor.dims;
  return tensor.data && dims.n >= 0 && std::min({dims.c, dims.h, dims.w}) >= leastLength;
}

bool canRun(const Layer& layer, const VynOpEnvClass::Needs& needs) {
  bool can = layer.inputCount() >= needs.inputs && layer.outputCount() >= needs.outputs &&
             layer.blobCount() >= needs.blobs;
  for (int i = 0; i < layer.inputCount(); ++i) can &= isUsable(layer.input(i), needs.inputLength);
  for (int i = 0; i < layer.outputCount(); ++i) can &= isUsable(layer.output(i), 0);
  return can;
}

// A parameter that is set by its key can make a tensor larger than it was planned.
bool fitsItsPlace(VynTensor tensor) {
  const i64 room = plannedSizeOf(tensor);
  tensor.dims.fifth = std::max(tensor.dims.fifth, 1);  // most kernels take no notice of it
  const i64 volume = volumeOf(tensor.dims);
  return volume == 0 || (volume <= room && byteSizeOf(tensor) <= room);
}

bool hasNothingToWrite(const Layer& layer) {
  bool nothing = layer.outputCount() > 0;
  for (int i = 0; i < layer.outputCount(); ++i) {
    const auto [n, c, h, w, fifth] = layer.output(i).dims;
    nothing &= countOf({n, c, h, w}) == 0;
  }
  return nothing;
}

bool tensorsFitPlan(const Layer& layer) {
  bool fit = true;
  for (int i = 0; i < layer.inputCount(); ++i) fit &= fitsItsPlace(layer.input(i));
  for (int i = 0; i < layer.outputCount(); ++i) fit &= fitsItsPlace(layer.output(i));
  return fit;
}

Result checkTensors(const Layer& layer) {
  const VynOpEnvClass* kernel = kernelOf(layer);
  if (!kernel || !canRun(layer, kernel->needs)) return kErrArgument;
  return tensorsFitPlan(layer) ? kOk : kErrMismatch;
}

Result runKernel(const Layer& layer) {
  if (hasNothingToWrite(layer)) return kOk;
  try {
    return kernelOf(layer)->forward(layer);
  } catch (const std::exception&) {  // std::bad_alloc, or std::length_error for an absurd size
    return kErrMemory;
  }
}

Result startRun(VynNet* net, void* externalData) {
  if (net->flags & kHasExternalData) {
    net->externalData = externalData;
  } else if (externalData) {
    return kErrUnsupported;
  }
  return mf_Vyn_NetPrepare(net);
}

Result runFrom(VynNet* net, u32 firstList, u32 firstOp, VynProgress& progress,
               const VynProgressCallback* callback) {
  const auto lists = opLists(net);
  for (u32 list = firstList; list < lists.size(); ++list) {
    const auto ops = elementsOf(net, *lists[list]);
    const auto pauseBefore = [&](u32 op) {
      progress = {op, list, VynProgress::kRunning, progress.pauseRequest};
      return kPaused;
    };
    for (u32 op = list == firstList ? firstOp : 0; op < ops.size(); ++op) {
      // The callback, or the caller during a pause, may have asked for shapes that do not fit.
      Result result = net->flags & kShapesChanged ? mf_Vyn_NetPrepare(net) : kOk;
      if (result == kOk) result = runKernel(Layer(net, ops[op]));
      if (result == kPaused) return pauseBefore(op);
      if (result != kOk) {
        progress = {0, 0, VynProgress::kNotStarted, progress.pauseRequest};
        return result;
      }
      if (!callback) continue;
      callback->afterOp(&progress);
      if (progress.pauseRequest) return pauseBefore(op + 1);
    }
  }
  return kOk;
}

// Returns whether the value has changed. Parameters may lie at odd addresses.
template <typename T>
bool replace(void* stored, const void* value) {
  T old, fresh;
  std::memcpy(&old, stored, sizeof(T));
  std::memcpy(&fresh, value, sizeof(T));
  std::memcpy(stored, value, sizeof(T));
  return old != fresh;
}

bool replace(void* stored, const void* value, DataType type) {
  switch (type) {
    case VYN_DATATYPE_FLOAT32:
      return replace<float>(stored, value);
    case VYN_DATATYPE_U8:
      return replace<u8>(stored, value);
    case VYN_DATATYPE_INT32:
      return replace<i32>(stored, value);
    case VYN_DATATYPE_U16:
      return replace<u16>(stored, value);
    default:
      return false;
  }
}

}  // namespace

Result mf_Vyn_NetBind(VynNet* net) {
  net->flags |= kShapesChanged;  // so that the next run checks all layers
  if (net->planner == 0) return kOk;
  // A second range, beside that of an earlier attempt, would lie beyond the workspace.
  mf_Vyn_MemPlanner_Unreserve(net, net->planner);
  if (const Result result = mf_Vyn_MemPlanner_Reserve(net, net->planner)) return result;
  for (const Offset tensor : elementsOf(net, net->tensors)) {
    mf_Vyn_MemPlanner_AssignTensor(net, net->planner, tensor);
    auto& placed = objectAt<VynTensor>(net, tensor);
    if (volumeOf(placed.planned) == 0) placed.planned = placed.dims;
    if (placed.data && (!liesInWorkspace(net, placed) || placed.zeroPoint < kLowestZeroPoint)) {
      mf_Vyn_NetUnbind(net);
      return kErrMismatch;
    }
  }
  return forEachOp(net, [](const Layer& layer) { return kernelOf(layer) ? kOk : kErrArgument; });
}

Result mf_Vyn_NetUnbind(VynNet* net) {
  if (net->planner == 0) return kOk;
  for (const Offset tensor : elementsOf(net, net->tensors)) {
    mf_Vyn_MemPlanner_ClearTensor(net, net->planner, tensor);
  }
  return mf_Vyn_MemPlanner_Unreserve(net, net->planner);
}

Result mf_Vyn_NetInferShapes(VynNet* net) {
  return forEachOp(net, [net](const Layer& layer) {
    const auto* type = classOf<VynOpClass>(net, layer.opOffset());
    return type ? type->inferShape(net, layer.opOffset()) : kErrArgument;
  });
}

Result mf_Vyn_NetPrepare(VynNet* net) {
  if (!(net->flags & kAnyChange)) return kOk;
  net->flags = (net->flags & ~kAnyChange) | kShapesChanged;
  if (!inputsFitPlan(net)) return kErrMismatch;
  if (const Result result = mf_Vyn_NetInferShapes(net)) return result;
  if (const Result result = forEachOp(net, checkTensors)) return result;
  net->flags &= ~kShapesChanged;
  return kOk;
}

Result mf_Vyn_NetForwardResumable(VynNet* net, void* externalData, VynProgress* progress,
                                  const VynProgressCallback* callback) {
  VynProgress unobserved;
  VynProgress& record = progress ? *progress : unobserved;
  if (!progress) callback = nullptr;
  if (record.state >= VynProgress::kFinished) return kOk;
  if (record.state == VynProgress::kRunning) {
    return runFrom(net, record.list, record.op, record, callback);
  }
  if (const Result result = startRun(net, externalData)) return result;
  return runFrom(net, 0, 0, record, callback);
}

Result mf_Vyn_NetForward(VynNet* net, void* externalData) {
  return mf_Vyn_NetForwardResumable(net, externalData, nullptr, nullptr);
}

Result mf_Vyn_NetGenerateOpEnv(VynNet* net) {
  return forEachOp(net, [net](const Layer& layer) {
    const Result result = net->device->interface->createOpEnv(net->device, net, layer.opOffset());
    if (result != kOk) {
      const auto* type = classOf<VynOpClass>(net, layer.opOffset());
      printLine("Generate OpEnv for Op Type : %d failed!",
                static_cast<int>(type ? type->opType : OpType::kNone));
    }
    return result;
  });
}

Result mf_Vyn_NetDeleteObjects(VynNet* net) {
  for (VynList* list : opLists(net)) {
    for (const Offset op : elementsOf(net, *list)) mf_Vyn_DeleteObject(net, op);
    mf_Vyn_List_Free(net, list);
  }
  for (const Offset tensor : elementsOf(net, net->tensors)) mf_Vyn_Tensor_Delete(net, tensor);
  mf_Vyn_List_Free(net, &net->tensors);
  return kOk;
}

Offset mf_Vyn_NetGetParam(VynNet* net, u32 key) {
  if (!(net->flags & kHasExternalData)) return 0;
  const auto keys = elementsOf(net, net->parameterKeys);
  const auto values = elementsOf(net, net->parameterValues);
  const u32 index = mf_Vyn_BinarySearchU32(keys.data(), static_cast<i32>(keys.size()), key);
  return index < values.size() ? values[index] : 0;
}

void mf_Vyn_NetSetParam(VynNet* net, u32 key, const void* value, DataType type) {
  const Offset stored = mf_Vyn_NetGetParam(net, key);
  if (stored != 0 && replace(&objectAt<u8>(net, stored), value, type)) net->flags |= kShapesChanged;
}

}  // namespace lowlux::vynet
