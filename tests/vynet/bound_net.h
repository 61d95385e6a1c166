// Running the builder's models in tests.
#pragma once

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "model_builder.h"
#include "vynet/runtime/ports.h"
#include "vynet/vynet.h"

namespace lowlux::vynet {

using Floats = std::vector<float>;
using Bytes = std::vector<u8>;

inline constexpr Encoding kBytes = {VYN_DATATYPE_U8};

// A model in blocks of exactly the sizes that it asks for. The workspace starts as rubbish.
class BoundNet {
 public:
  explicit BoundNet(Model model)
      : model_(std::move(model)),
        workspace_(mf_Vyn_GetSize(model_.image.data(), kWorkspaceSize), 0x7B) {
    EXPECT_EQ(mf_Vyn_Init(&net_, model_.image.data(), model_.image.size(), model_.weights.data(),
                          model_.weights.size(), workspace_.data(), workspace_.size(), nullptr),
              kOk);
  }
  BoundNet(const BoundNet&) = delete;
  ~BoundNet() { mf_Vyn_Release(net_); }

  VynNet* net() const { return net_; }
  // Among the ops that are neither inputs nor outputs.
  Layer layer(int index = 0) const { return {net_, elementsOf(net_, net_->middleOps)[index]}; }

  // Packed values for each input, converted to its type. Those that are missing are 0.
  Result forward(const std::vector<Floats>& inputs) {
    std::vector<Buffer> given(inputs.size());
    for (u32 i = 0; i < given.size(); ++i) {
      const Offset op = mf_Vyn_GetInputOp(net_, i);
      given[i].floats = inputs[i];
      given[i].floats.resize(std::max(inputs[i].size(), countOf(op)));
      for (const float value : given[i].floats) given[i].bytes.push_back(truncateTo<u8>(value));
      mf_Vyn_SetInputBuffer(net_, i, dataFor(op, given[i]));
    }
    outputs_.assign(net_->outputOps.count, {});
    for (u32 i = 0; i < outputs_.size(); ++i) {
      mf_Vyn_GetOutputShape(net_, i, nullptr, 0);
      const Offset op = mf_Vyn_GetOutputOp(net_, i);
      auto& [floats, bytes] = outputs_[i];
      holdsBytes(op) ? bytes.resize(countOf(op)) : floats.resize(countOf(op));
      mf_Vyn_SetOutputBuffer(net_, i, dataFor(op, outputs_[i]));
    }
    return mf_Vyn_Forward(net_, nullptr);
  }

  // Of the last run, bytes as floats.
  Floats output(int index = 0) const {
    const auto& [floats, bytes] = outputs_[index];
    return bytes.empty() ? floats : Floats(bytes.begin(), bytes.end());
  }

  // The first output of a run that has to succeed.
  Floats run(const std::vector<Floats>& inputs) {
    EXPECT_EQ(forward(inputs), kOk);
    return output();
  }

 private:
  struct Buffer {
    Floats floats;
    Bytes bytes;
  };

  const UserBuffer& userOf(Offset op) const { return Layer(net_, op).params<UserBuffer>(); }
  bool holdsBytes(Offset op) const { return userOf(op).dataType == VYN_DATATYPE_U8; }
  std::size_t countOf(Offset op) const {
    const Dimensions dims = userOf(op).dims;
    return std::max(dims.n * dims.c * dims.h * dims.w, 0);
  }
  void* dataFor(Offset op, Buffer& buffer) const {
    return holdsBytes(op) ? static_cast<void*>(buffer.bytes.data()) : buffer.floats.data();
  }

  Model model_;
  Bytes workspace_;
  VynNet* net_ = nullptr;
  std::vector<Buffer> outputs_;
};

// 0, 1, 2 ...
inline Floats counting(int count, float first = 0) {
  Floats values(count);
  std::iota(values.begin(), values.end(), first);
  return values;
}

struct Port {
  Dimensions dims;
  Encoding encoding = {};
};

// Inputs, one layer, its output.
template <typename Params = NoParams>
Model oneLayer(OpType type, const std::vector<Port>& inputs, const Params& params = {},
               const std::vector<Blob>& blobs = {}, std::optional<Encoding> encoding = {}) {
  ModelBuilder builder;
  std::vector<Value> values;
  for (const Port& input : inputs) values.push_back(builder.input(input.dims, input.encoding));
  builder.output(builder.add(type, values, params, blobs, encoding));
  return builder.finish();
}

}  // namespace lowlux::vynet
