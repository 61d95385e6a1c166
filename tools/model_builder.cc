/*
 * Builds a model in the form in which the runtime binds it: an image, which starts with the VynNet
 * header and refers to its objects by offset, and a block of weights. Each layer is made by
 * addLayer, gets its parameters, and then has its output shapes inferred. finish then fills the
 * header's lists, creates the kernels, plans the workspace and stores the result, in that order.
 * References into the image stay good because it has its full size from the start and is only cut
 * at the end.
 */
#include "model_builder.h"

#include <cstring>
#include <map>
#include <stdexcept>
#include <string>

#include "vynet/fingerprint.h"
#include "vynet/ops/kernel_factory.h"
#include "vynet/runtime/memory/arena.h"
#include "vynet/runtime/memory/planner.h"
#include "vynet/runtime/passes.h"
#include "vynet/vynet.h"

namespace lowlux::vynet {
namespace {

constexpr u32 kBuildingSize = 256 << 10;  // of the image, until it is cut to size
constexpr u32 kSpareImageBytes = 128;
constexpr u32 kSpareWorkspaceBytes = 40;  // among them those that aligning its start may cost
constexpr u32 kWorkspaceSpace = 0xC0000000;
constexpr u32 kPatchLevel = 1;

void require(bool holds, const std::string& complaint) {
  if (!holds) throw std::runtime_error(complaint);
}

void requireRoom(bool found) { require(found, "the image is full"); }

// Passes a new object's offset on. Offset 0 is the header itself, so it can serve as the sign of a
// failed allocation.
Offset made(Offset object) {
  requireRoom(object != 0);
  return object;
}

// Gives each tensor a slot, and takes its place back when its last reader has run.
class Placement {
 public:
  explicit Placement(VynNet* net) : net_(net), plan_(objectAt<VynMemPlanner>(net, net->planner)) {}

  void place(Offset offset) {
    auto& tensor = objectAt<VynTensor>(net_, offset);
    // Computed in 64 bits and then clamped, so an oversized tensor is asked for as a huge range
    // and does not wrap to a small one. An empty tensor still gets one unit.
    const i64 size = roundUp<i64>(std::max<i64>(byteSizeOf(tensor), 1), kWorkspaceAlignment);
    const Offset start = mf_Vyn_MemPlanner_AllocRange(net_, net_->planner, clampTo<u32>(size));
    // A real range does not start at 0, because the free list begins at kBaseLead.
    require(start != 0, "a tensor is too large");
    const Offset record = made(mf_Vyn_Arena_Alloc(net_, sizeof(PlanningRecord)));
    objectAt<PlanningRecord>(net_, record) = {offset, start, static_cast<u32>(size)};
    auto& records = objectAt<VynList>(net_, plan_.planningList);
    // Counts from 1: the first record gives location 1. If the insertion below fails, the count
    // falls short of this number.
    tensor.location = records.count + 1;
    mf_Vyn_List_Insert(net_, &records, records.count, record);
    requireRoom(records.count == tensor.location);
    live_[offset] = {{start, static_cast<u32>(size)}, tensor.useCount};
  }

  // The producer is one of a tensor's users.
  void used(Offset tensor) {
    // An input named twice counts twice: x in "add x x x" has three users, its producer and two
    // reads, and goes back when the add has run.
    auto& [range, users] = live_.at(tensor);
    if (--users == 0) mf_Vyn_FreeList_Free(net_, plan_.freeList, range.offset, range.size);
  }

 private:
  struct Live {
    FreeBlock range;
    u32 users = 0;
  };

  VynNet* net_;
  VynMemPlanner& plan_;
  std::map<Offset, Live> live_;
};

// Undoes the lookups: a stored image names its classes by id.
void restoreClassWord(VynNet* net, Offset object) {
  u32& word = objectAt<u32>(net, object);
  word = kClassIdFlag | mf_Vyn_GetClass(net, &word)->id;
}

}  // namespace

// The weights start with room for their header, which store fills in last. The arena has to be set
// up before the free lists, whose blocks are allocated from it.
ModelBuilder::ModelBuilder(u32 build) : image_(kBuildingSize), weights_(kWeightsHeaderSize) {
  VynNet* header = new (image_.data()) VynNet;
  header->imageSize = kBuildingSize;
  header->version = {kLibraryVersion.major, kLibraryVersion.minor, kPatchLevel, build};
  header->arenaStart = sizeof(VynNet);
  header->backendKey = kNeonBackendKey;
  header->flags = kHasExternalData | kInputsChanged | kOutputsChanged | kShapesChanged;
  resetArena(header);
  mf_Vyn_FreeList_Init(header, offsetof(VynNet, weightsFreeList), 0, kBaseLead);
  mf_Vyn_FreeList_Init(header, offsetof(VynNet, workspaceFreeList), kBaseLead, kWorkspaceSpace);
  mf_Vyn_DeviceCreate(&header->device, kNeonBackendKey);
}

Value ModelBuilder::input(const Dimensions& dims, const Encoding& encoding) {
  const Layer layer = addLayer(OpType::kInput, {}, 1, {}, encoding);
  // The parameters must be in place before inferShapes, which derives the output's dimensions from
  // them.
  layer.params<InputParams>() = {
      .buffer = {.dataType = encoding.type, .layout = encoding.layout, .dims = dims},
      .scale = encoding.scale,
      .zeroPoint = static_cast<u32>(encoding.zeroPoint)};
  layer.output().roles |= kNetInput;
  return inferShapes(layer).front();
}

void ModelBuilder::output(Value value) {
  // Counts as one more reader, so the value keeps its place until the output ops, which come last,
  // have run.
  const Layer layer = addLayer(OpType::kOutput, {value}, 0);
  layer.params<UserBuffer>() = {.dataType = tensor(value).dataType, .layout = tensor(value).layout};
  tensor(value).roles |= kNetOutput;
  inferShapes(layer);
}

// Makes the op with its tensors and blobs, but leaves parameters and shapes to the caller. Without
// an encoding, the outputs take type, scale and zero point from the first input.
Layer ModelBuilder::addLayer(OpType type, const std::vector<Value>& inputs, int outputs,
                             const std::vector<Blob>& blobs, std::optional<Encoding> encoding) {
  const VynOpClass* layerClass = findLayerClass(type);
  require(layerClass != nullptr, "no such layer");
  const Layer layer(net(), made(mf_Vyn_NewObject(net(), kClassIdFlag | layerClass->id)));
  auto& ops = type == OpType::kInput    ? inputOps_
              : type == OpType::kOutput ? outputOps_
                                        : middleOps_;
  ops.push_back(layer.opOffset());

  if (!encoding && !inputs.empty()) {
    const VynTensor& first = tensor(inputs.front());
    encoding = {first.dataType, first.scale, first.zeroPoint};
  }
  std::vector<Offset> written, read, constants;
  for (int i = 0; i < outputs; ++i) {
    written.push_back(newTensor(encoding.value_or(Encoding{})));
    tensors_.push_back(written.back());
    tensor(Value{written.back()}).roles = kActivation;
    // The producer's own use; each read below adds one.
    tensor(Value{written.back()}).useCount = 1;
  }
  for (const Value value : inputs) {
    read.push_back(static_cast<Offset>(value));
    ++tensor(value).useCount;
  }
  for (const Blob& blob : blobs) constants.push_back(newBlob(blob));
  fill(layer.op().outputs, written);
  fill(layer.op().inputs, read);
  fill(layer.op().blobs, constants);
  return layer;
}

std::vector<Value> ModelBuilder::inferShapes(const Layer& layer) {
  const Result result =
      classOf<VynOpClass>(net(), layer.opOffset())->inferShape(net(), layer.opOffset());
  require(result == kOk, "the layer does not fit its inputs: " + std::to_string(result));
  std::vector<Value> outputs;
  for (const Offset output : elementsOf(net(), layer.op().outputs)) {
    outputs.push_back(Value{output});
  }
  return outputs;
}

// To be called once, at the end: store cuts the image to size and clears the device that planning
// needs.
Model ModelBuilder::finish() {
  fill(net()->tensors, tensors_);
  fill(net()->inputOps, inputOps_);
  fill(net()->middleOps, middleOps_);
  fill(net()->outputOps, outputOps_);
  require(mf_Vyn_NetGenerateOpEnv(net()) == kOk, "a layer has no kernel");
  plan();
  return store();
}

Offset ModelBuilder::newTensor(const Encoding& encoding) {
  const Offset offset = made(mf_Vyn_Tensor_Create(net()));
  VynTensor& created = tensor(Value{offset});
  created.dataType = encoding.type;
  created.layout = encoding.layout;
  created.scale = encoding.scale;
  created.zeroPoint = encoding.zeroPoint;
  return offset;
}

Offset ModelBuilder::newBlob(const Blob& blob) {
  const Offset offset = newTensor(blob.encoding);
  tensor(Value{offset}).dims = blob.dims;
  // Locations count from kBaseLead, so with a lead of 8 the first blob, at byte 128, gets 136.
  // Unlike activations, blobs are not added to tensors_ and take no part in the plan.
  tensor(Value{offset}).location = static_cast<Offset>(kBaseLead + weights_.size());
  weights_.insert(weights_.end(), blob.bytes.begin(), blob.bytes.end());
  // Keeps the next blob on a float boundary: 5 bytes of u8 data are padded to 8.
  weights_.resize(roundUp(weights_.size(), sizeof(float)));
  return offset;
}

void ModelBuilder::fill(VynArray& array, const std::vector<Offset>& elements) {
  mf_Vyn_Array_Init(net(), &array, static_cast<u32>(elements.size()));
  // Checked before the copy, which would otherwise write to an array without room.
  requireRoom(array.count == elements.size());
  std::ranges::copy(elements, elementsOf(net(), array).begin());
}

void ModelBuilder::fill(VynList& list, const std::vector<Offset>& elements) {
  mf_Vyn_List_Init(net(), &list, static_cast<u32>(elements.size()));
  for (const Offset element : elements) mf_Vyn_List_Insert(net(), &list, list.count, element);
  requireRoom(list.count == elements.size());
}

// In the order of a run. The plan reuses space by this order, so the two must agree.
std::vector<Offset> ModelBuilder::allOps() const {
  std::vector<Offset> ops = inputOps_;
  ops.insert(ops.end(), middleOps_.begin(), middleOps_.end());
  ops.insert(ops.end(), outputOps_.begin(), outputOps_.end());
  return ops;
}

// The kernels need no scratch areas, so the tensors are all there is to place.
void ModelBuilder::plan() {
  const VynDevice* device = net()->device;
  requireRoom(device->interface->createPlanner(device, net(), &net()->planner) == kOk);
  Placement placement(net());
  for (const Offset offset : allOps()) {
    auto& op = objectAt<VynOp>(net(), offset);
    // Outputs get their places before the inputs give theirs back, so a layer does not write over
    // what it still reads.
    for (const Offset output : elementsOf(net(), op.outputs)) placement.place(output);
    // A loop of its own: an output without readers is freed here, and its space must not go to
    // another output of the same op.
    for (const Offset output : elementsOf(net(), op.outputs)) placement.used(output);
    for (const Offset input : elementsOf(net(), op.inputs)) placement.used(input);
  }
  requireRoom(mf_Vyn_MemPlanner_Finalize(net(), net()->planner) == kOk);
  // For a plan of 240 + 16 bytes this gives 296.
  net()->workspaceSize =
      objectAt<VynMemPlanner>(net(), net()->planner).total + kSpareWorkspaceBytes;
}

Model ModelBuilder::store() {
  VynNet* header = net();
  for (const Offset op : allOps()) {
    restoreClassWord(header, op);
    restoreClassWord(header, objectAt<VynOp>(header, op).opEnv);
  }
  // An address would mean nothing in a stored image and would also enter the fingerprint.
  header->device = nullptr;

  weights_.resize(weights_.size() + kBaseLead);
  header->weightsSize = static_cast<u32>(weights_.size());
  // Offsets include the lead, so the weights size is where the free range behind the last blob
  // begins: 128 + 244 bytes of content and a lead of 8 give 380.
  objectAt<FreeBlock>(header, header->weightsFreeList.offset).offset = header->weightsSize;

  // A stored image has only the top block: the gaps that planning left stay unused.
  header->arenaStart = arenaEntry(header, header->freeSlotCount - 1).offset;
  header->imageSize = header->arenaStart + kSpareImageBytes;
  requireRoom(header->imageSize <= image_.size());
  // Shrinking a vector does not move it, so header stays valid.
  image_.resize(header->imageSize);
  // Clears what building left behind, so these bytes do not affect the fingerprint; resetArena
  // then sets the arena up for the smaller image.
  std::fill(image_.begin() + header->arenaStart, image_.end(), 0);
  resetArena(header);

  // Covers both parts, so a change in either gives another id. It is computed while the id in the
  // image and the header of the weights are still unset.
  header->pairingId = fingerprint(weights_, fingerprint(image_));
  const VynWeights weightsHeader = {header->version, header->pairingId};
  std::memcpy(weights_.data(), &weightsHeader, sizeof(weightsHeader));
  return {image_, weights_};
}

}  // namespace lowlux::vynet
