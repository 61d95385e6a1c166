// A model is two blocks of plain data: the image, which holds the network, and its weights. The
// image is never parsed. Binding fills in a few pointers, and from then on it is the network.
//
//   image      header | objects ...             | free space | the arena's free table
//   weights    header | blob | blob | ...
//   workspace  the tensors, at places planned when the model was built
//
// Objects refer to each other by offsets, and 0 is none. So that this holds in the weights and the
// workspace too, their offsets count from kBaseLead bytes before their first byte.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "base/numbers.h"

namespace lowlux::vynet {

using Offset = u32;

inline constexpr u32 kBaseLead = 8;
inline constexpr u32 kWorkspaceAlignment = 16;

enum DataType : u32 {
  VYN_DATATYPE_NONE = 0,
  VYN_DATATYPE_FLOAT32 = 20,
  VYN_DATATYPE_U8 = 49,
  VYN_DATATYPE_INT32 = 68,
  VYN_DATATYPE_U16 = 82,
};

enum Layout : u32 {
  VYN_LAYOUT_NCHW = 0,
  VYN_LAYOUT_FILTERS = 1,      // blobs: the weights of a convolution,
  VYN_LAYOUT_PER_CHANNEL = 2,  // a value for each channel,
  VYN_LAYOUT_MATRIX = 3,       // the weights of a fully connected layer
  VYN_LAYOUT_NHWC = 4,
  VYN_LAYOUT_NV21 = 16,
  VYN_LAYOUT_NV12 = 17,
  VYN_LAYOUT_YV12 = 23,
  VYN_LAYOUT_I420 = 24,
  VYN_LAYOUT_YUV422P = 25,
  VYN_LAYOUT_YUYV = 26,
};

constexpr bool isSemiPlanar(Layout layout) {
  return layout == VYN_LAYOUT_NV21 || layout == VYN_LAYOUT_NV12;
}

enum Axis : i32 { kAxisN, kAxisC, kAxisH, kAxisW, kAxisFifth, kAxisCount };

// The axes that one item of a batch has.
constexpr bool isItemAxis(i32 axis) { return kAxisC <= axis && axis <= kAxisW; }

// In memory the fifth dimension lies between the channels and the rows.
struct Dimensions {
  i32 n = 1;
  i32 c = 1;
  i32 h = 1;
  i32 w = 1;
  i32 fifth = 1;

  constexpr i32& operator[](int axis) { return this->*member(axis); }
  constexpr i32 operator[](int axis) const { return this->*member(axis); }
  friend constexpr bool operator==(const Dimensions&, const Dimensions&) = default;

 private:
  static constexpr i32 Dimensions::*member(int axis) {
    using D = Dimensions;
    return std::array{&D::n, &D::c, &D::h, &D::w, &D::fifth}[axis];
  }
};

// The product, up to more than any block can hold. 0 if a factor is below 1.
constexpr i64 countOf(std::initializer_list<i32> factors) {
  constexpr i64 kBeyondAnyBlock = i64{1} << 32;
  i64 count = 1;
  for (const i32 factor : factors) count = std::min(count * std::max(factor, 0), kBeyondAnyBlock);
  return count;
}

// How many values that is.
constexpr i64 volumeOf(const Dimensions& dims) {
  return countOf({dims.n, dims.c, dims.h, dims.w, dims.fifth});
}

// Powers of two, in elements. In a tensor, word 1 rounds up the planes of floats and word 3 the
// rows of bytes.
using Alignment = std::array<i32, 4>;
inline constexpr Alignment kNoAlignment = {1, 1, 1, 1};

// A fixed number of offsets. A single one is kept in place of the offset of the storage.
struct VynArray {
  Offset offset = 0;
  u32 count = 0;
};

// A growing number of 32-bit values.
struct VynList {
  u32 capacity = 0;
  u32 count = 0;
  Offset offset = 0;
};

struct FreeBlock {
  Offset offset = 0;
  u32 size = 0;

  constexpr Offset end() const { return offset + size; }
  friend constexpr bool operator==(FreeBlock, FreeBlock) = default;
};

// FreeBlocks in ascending order, none touching another.
struct VynFreeList {
  u32 capacity = 0;
  u32 count = 0;
  Offset offset = 0;
};

struct Version {
  u32 major = 0;
  u32 minor = 0;
  u32 patch = 0;
  u32 build = 0;

  friend constexpr bool operator==(const Version&, const Version&) = default;
};

enum NetFlag : u32 {
  kInputsChanged = 1u << 0,
  kOutputsChanged = 1u << 1,
  kShapesChanged = 1u << 2,
  kOwnsWorkspace = 1u << 5,
  kHasExternalData = 1u << 28,  // and parameter keys
};

struct VynDevice;

// The header of an image. Pointers and bases are 0 until it is bound.
struct VynNet {
  u32 imageSize = 0;
  u32 freeSlotCount = 0;
  u64 reserved0 = 0;
  Version version;
  u64 pairingId = 0;  // the same in the weights that were made with this image
  Offset arenaStart = 0;
  u32 backendKey = 0;
  const VynDevice* device = nullptr;
  std::uintptr_t weightsBase = 0;
  std::uintptr_t workspaceBase = 0;
  u32 weightsSize = 0;
  VynFreeList weightsFreeList;
  u32 workspaceSize = 0;
  VynFreeList workspaceFreeList;
  VynList tensors;  // all but the blobs
  VynList inputOps;
  VynList middleOps;  // in the order in which they run
  VynList outputOps;
  Offset planner = 0;
  u32 flags = 0;
  void* externalData = nullptr;
  u32 reserved1 = 0;
  VynList parameterKeys;    // ascending
  VynList parameterValues;  // where in the image the value of each key lies
  Offset reservation = 0;   // the range of the workspace that the planner holds
};

struct VynWeights {
  Version version;
  u64 pairingId = 0;
};
inline constexpr u32 kWeightsHeaderSize = 128;

enum TensorRole : u32 { kActivation = 1, kNetInput = 2, kNetOutput = 4 };

// An activation, whose values lie in the workspace, or a blob, whose values lie in the weights.
struct VynTensor {
  u32 roles = 0;
  u32 useCount = 0;
  u32 location = 0;  // activation: its slot in the planner, from 1; blob: its offset
  u32 reserved0 = 0;
  DataType dataType = VYN_DATATYPE_FLOAT32;
  Layout layout = VYN_LAYOUT_NCHW;
  Alignment alignment = kNoAlignment;
  u32 alignmentSet = 1;
  Dimensions dims;
  float scale = 1;  // a byte q stands for scale * (q - zeroPoint)
  i32 zeroPoint = 0;
  u64 reserved1 = 0;
  void* data = nullptr;
  Dimensions planned = {0, 0, 0, 0, 0};  // a bound activation: what its place was sized for
  u32 reserved2 = 0;
};

// A layer. The parameters of its class follow (layer_records.h).
struct VynOp {
  u32 classWord = 0;
  Offset opEnv = 0;
  VynArray outputs;
  VynArray inputs;
  VynArray blobs;
};

// The kernel object of a layer. Some classes follow it with offsets of scratch areas.
struct VynOpEnv {
  u32 classWord = 0;
};

static_assert(sizeof(VynNet) == 200 && offsetof(VynNet, device) == 48 &&
              offsetof(VynNet, workspaceSize) == 88 && offsetof(VynNet, planner) == 152 &&
              offsetof(VynNet, parameterKeys) == 172);
static_assert(sizeof(VynTensor) == 112 && offsetof(VynTensor, dims) == 44 &&
              offsetof(VynTensor, data) == 80);
static_assert(sizeof(VynOp) == 32 && sizeof(VynWeights) == 24);

template <typename T>
T& objectAt(VynNet* net, Offset offset) {
  return *reinterpret_cast<T*>(reinterpret_cast<u8*>(net) + offset);
}

template <typename Params>
Params& paramsOf(VynOp& op) {
  return *reinterpret_cast<Params*>(&op + 1);
}

// Null unless so many values lie in the weights from there on.
template <typename T>
const T* weightsAt(const VynNet* net, Offset offset, i64 count) {
  const i64 end = offset + count * i64{sizeof(T)};
  if (offset < kBaseLead || end > i64{kBaseLead} + net->weightsSize) return nullptr;
  return reinterpret_cast<const T*>(net->weightsBase + offset);
}

}  // namespace lowlux::vynet
