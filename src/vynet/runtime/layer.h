// How shape rules and kernels see their op: its tensors, its blobs and its parameters.
#pragma once

#include <cassert>

#include "nn/tensor.h"
#include "vynet/runtime/codes.h"
#include "vynet/runtime/layer_records.h"
#include "vynet/runtime/memory/lists.h"

namespace lowlux::vynet {

inline bool isFloat(const VynTensor& tensor) { return tensor.dataType == VYN_DATATYPE_FLOAT32; }
inline bool isU8(const VynTensor& tensor) { return tensor.dataType == VYN_DATATYPE_U8; }
inline int valueSizeOf(const VynTensor& tensor) {
  return isU8(tensor) ? 1 : tensor.dataType == VYN_DATATYPE_U16 ? 2 : 4;
}

class Layer {
 public:
  Layer(VynNet* net, Offset op) : net_(net), op_(op) {}

  VynNet* net() const { return net_; }
  Offset opOffset() const { return op_; }
  VynOp& op() const { return objectAt<VynOp>(net_, op_); }
  template <typename Params>
  Params& params() const {
    return paramsOf<Params>(op());
  }
  template <typename OpEnv>
  OpEnv& opEnv() const {
    return objectAt<OpEnv>(net_, op().opEnv);
  }

  int inputCount() const { return static_cast<int>(op().inputs.count); }
  int outputCount() const { return static_cast<int>(op().outputs.count); }
  int blobCount() const { return static_cast<int>(op().blobs.count); }

  VynTensor& input(int index = 0) const { return tensor(op().inputs, index); }
  VynTensor& output(int index = 0) const { return tensor(op().outputs, index); }
  VynTensor& blob(int index) const { return tensor(op().blobs, index); }

  // Null if the op has no such blob, or if that has fewer than `count` values.
  template <typename T>
  const T* blobData(int index, i64 count) const {
    if (index < 0 || index >= blobCount()) return nullptr;
    const VynTensor& found = blob(index);
    const bool hasEnough = count * i64{sizeof(T)} <= volumeOf(found.dims) * valueSizeOf(found);
    return hasEnough ? weightsAt<T>(net_, found.location, count) : nullptr;
  }
  // Likewise, with a value for each channel of the output.
  template <typename T>
  const T* channelData(int index) const {
    return blobData<T>(index, output().dims.c);
  }
  // Blob 1, or the only one.
  int biasIndex() const { return blobCount() > 1 ? 1 : 0; }
  // The last blob, for kFusedPRelu.
  const float* slopes() const { return channelData<float>(blobCount() - 1); }

 private:
  VynTensor& tensor(VynArray& array, int index) const {
    assert(static_cast<u32>(index) < array.count);
    return objectAt<VynTensor>(net_, elementsOf(net_, array)[index]);
  }

  VynNet* net_;
  Offset op_;
};

// `alignment` is a power of two.
constexpr i64 alignUp(i64 value, i32 alignment) {
  return (value + alignment - 1) & ~(i64{alignment} - 1);
}

// In elements. Bytes have padded rows, everything else has padded planes.
inline int rowPitchOf(const VynTensor& tensor) {
  return static_cast<int>(alignUp(tensor.dims.w, isU8(tensor) ? tensor.alignment[3] : 1));
}
inline i64 planePitchOf(const VynTensor& tensor) {
  return alignUp(i64{tensor.dims.h} * rowPitchOf(tensor), isU8(tensor) ? 1 : tensor.alignment[1]);
}

inline i64 byteSizeOf(const VynTensor& tensor) {
  return planePitchOf(tensor) * tensor.dims.fifth * tensor.dims.c * tensor.dims.n *
         valueSizeOf(tensor);
}

// Of one item of the batch.
inline nn::Shape shapeOf(const VynTensor& tensor) {
  return {tensor.dims.c, tensor.dims.h, tensor.dims.w};
}

// Item n of a bound tensor of four dimensions. T, const or not, matches its data type.
template <typename T>
nn::Tensor<T> itemOf(const VynTensor& tensor, int n) {
  assert((sizeof(T) == 1) == isU8(tensor) && n < tensor.dims.n);
  const i64 planePitch = planePitchOf(tensor);
  return {static_cast<T*>(tensor.data) + planePitch * tensor.dims.c * n, shapeOf(tensor),
          planePitch, rowPitchOf(tensor)};
}

// The same data type and batch size.
inline bool sameKind(const VynTensor& a, const VynTensor& b) {
  return a.dataType == b.dataType && a.dims.n == b.dims.n;
}
// And the same shape.
inline bool alike(const VynTensor& a, const VynTensor& b) {
  return sameKind(a, b) && shapeOf(a) == shapeOf(b);
}

// Calls visit(input item, output item) for the batch of the first input and output.
template <typename In, typename Out = In, typename Visit>
void forEachItem(const Layer& layer, Visit visit) {
  for (int n = 0; n < layer.output().dims.n; ++n) {
    visit(itemOf<const In>(layer.input(), n), itemOf<Out>(layer.output(), n));
  }
}

struct PoolingPads {
  nn::Pads reached;  // what the windows reach beyond the input; right and bottom may be negative
  nn::Pads counted;  // by an average
};
// Of a Pooling op whose shapes are inferred.
PoolingPads mf_Vyn_Pooling_GetPads(const Layer& layer);

}  // namespace lowlux::vynet
