// Running the builder's models in tests.
#pragma once

#include <gtest/gtest.h>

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

  // Packed values for each input, converted to its type.
  Result forward(const std::vector<Floats>& inputs) {
    std::vector<Buffer> given;
    for (const Floats& values : inputs) {
      given.push_back({values, {}});
      for (const float value : values) given.back().bytes.push_back(truncateTo<u8>(value));
    }
    for (u32 i = 0; i < given.size(); ++i) {
      mf_Vyn_SetInputBuffer(net_, i, given[i].dataFor(mf_Vyn_GetInputOp(net_, i), net_));
    }
    outputs_.assign(net_->outputOps.count, {});
    for (u32 i = 0; i < outputs_.size(); ++i) {
      std::array<i32, kAxisCount> dims;
      const int axes = mf_Vyn_GetOutputShape(net_, i, dims.data(), kAxisCount);
      std::size_t count = 1;
      for (int axis = 0; axis < std::min<int>(axes, kAxisFifth); ++axis)
        count *= std::max(dims[axis], 0);
      const Offset op = mf_Vyn_GetOutputOp(net_, i);
      isU8(Layer(net_, op).input()) ? outputs_[i].bytes.resize(count)
                                    : outputs_[i].floats.resize(count);
      mf_Vyn_SetOutputBuffer(net_, i, outputs_[i].dataFor(op, net_));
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

    void* dataFor(Offset op, VynNet* net) {
      if (Layer(net, op).params<UserBuffer>().dataType == VYN_DATATYPE_U8) return bytes.data();
      return floats.data();
    }
  };

  Model model_;
  Bytes workspace_;
  VynNet* net_ = nullptr;
  std::vector<Buffer> outputs_;
};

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
