// What the caller says about the buffers of the Input and Output ops. A setter only marks a change;
// the next run prepares the net. Op 0 is ignored.
#pragma once

#include <algorithm>

#include "vynet/runtime/layer.h"

namespace lowlux::vynet {

template <NetFlag kChanged, VynList VynNet::*kOps>
struct PortSide {
  // 0 for a null net or an index beyond the list.
  static Offset opAt(VynNet* net, u32 index) {
    return net && index < (net->*kOps).count ? elementsOf(net, net->*kOps)[index] : 0;
  }

  static void setBuffer(VynNet* net, Offset op, void* data) {
    if (op != 0) set(net, bufferOf(net, op).data, data);
  }
  static void setDataType(VynNet* net, Offset op, DataType type) {
    if (op != 0) set(net, bufferOf(net, op).dataType, type);
  }
  static void setLayout(VynNet* net, Offset op, Layout layout) {
    if (op != 0) set(net, bufferOf(net, op).layout, layout);
  }
  // Five dimensions and four alignment words; a value below 1 ends them early.
  static void setShape(VynNet* net, Offset op, const i32* dims) {
    if (op != 0) setLeading(net, bufferOf(net, op).dims, kAxisCount, dims);
  }
  static void setAlign(VynNet* net, Offset op, const i32* alignment) {
    if (op != 0) setLeading(net, bufferOf(net, op).alignment, kNoAlignment.size(), alignment);
  }

  // The dimensions up to the last one above 1, and a 0 if there is room. Returns how many were
  // written; for a null pointer, how many there are.
  static int getShape(VynNet* net, Offset op, i32* dims, int capacity) {
    if (op == 0) return 0;
    const Dimensions& stored = bufferOf(net, op).dims;
    int count = kAxisCount;
    while (count > 1 && stored[count - 1] < 2) --count;
    if (!dims) return count;
    if (count < capacity) dims[count] = 0;
    count = std::clamp(capacity, 0, count);
    for (int axis = 0; axis < count; ++axis) dims[axis] = stored[axis];
    return count;
  }

 private:
  static UserBuffer& bufferOf(VynNet* net, Offset op) {
    return Layer(net, op).params<UserBuffer>();
  }

  template <typename T>
  static void set(VynNet* net, T& stored, T value) {
    if (stored != value) net->flags |= kChanged;
    stored = value;
  }

  template <typename Values>
  static void setLeading(VynNet* net, Values& stored, int count, const i32* values) {
    for (int i = 0; values && i < count && values[i] >= 1; ++i) set(net, stored[i], values[i]);
  }
};

using InputSide = PortSide<kInputsChanged, &VynNet::inputOps>;
using OutputSide = PortSide<kOutputsChanged, &VynNet::outputOps>;

inline constexpr auto mf_Vyn_GetInputOp = InputSide::opAt;
inline constexpr auto mf_Vyn_NetSetInputBuffer = InputSide::setBuffer;
inline constexpr auto mf_Vyn_NetSetInputShape = InputSide::setShape;
inline constexpr auto mf_Vyn_NetSetInputAlign = InputSide::setAlign;
inline constexpr auto mf_Vyn_NetSetInputDataType = InputSide::setDataType;
inline constexpr auto mf_Vyn_NetSetInputLayout = InputSide::setLayout;
inline constexpr auto mf_Vyn_NetGetInputShape = InputSide::getShape;

inline constexpr auto mf_Vyn_GetOutputOp = OutputSide::opAt;
inline constexpr auto mf_Vyn_NetSetOutputBuffer = OutputSide::setBuffer;
inline constexpr auto mf_Vyn_NetSetOutputShape = OutputSide::setShape;
inline constexpr auto mf_Vyn_NetSetOutputAlign = OutputSide::setAlign;
inline constexpr auto mf_Vyn_NetSetOutputDataType = OutputSide::setDataType;
inline constexpr auto mf_Vyn_NetSetOutputLayout = OutputSide::setLayout;
inline constexpr auto mf_Vyn_NetGetOutputShape = OutputSide::getShape;

}  // namespace lowlux::vynet
