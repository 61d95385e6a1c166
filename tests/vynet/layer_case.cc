#include "vynet/layer_case.h"

namespace lowlux::vynet {
namespace {

// What the caller of a net holds for one of its ports.
class Buffer {
 public:
  Buffer(const Dimensions& dims, DataType type, const std::vector<float>& values = {})
      : type_(type), floats_(values) {
    floats_.resize(dims.n * dims.c * dims.h * dims.w);
    if (type == VYN_DATATYPE_U8) bytes_.assign(floats_.begin(), floats_.end());
  }

  void* data() {
    return type_ == VYN_DATATYPE_U8 ? static_cast<void*>(bytes_.data()) : floats_.data();
  }
  std::vector<float> values() const {
    return type_ == VYN_DATATYPE_U8 ? std::vector<float>(bytes_.begin(), bytes_.end()) : floats_;
  }

 private:
  DataType type_;
  std::vector<float> floats_;
  std::vector<u8> bytes_;
};

Result run(Model model, const std::vector<Values>& inputs, Buffer& output) {
  VynNet* net = nullptr;
  EXPECT_EQ(mf_Vyn_InitOwnWorkspace(&net, model.image.data(), model.image.size(),
                                    model.weights.data(), model.weights.size(), nullptr),
            kOk);
  std::vector<Buffer> buffers;
  for (const Values& input : inputs) {
    buffers.emplace_back(input.dims, input.encoding.type, input.values);
  }
  for (u32 i = 0; i < buffers.size(); ++i) mf_Vyn_SetInputBuffer(net, i, buffers[i].data());
  mf_Vyn_SetOutputBuffer(net, 0, output.data());
  const Result result = mf_Vyn_Forward(net, nullptr);
  mf_Vyn_Release(net);
  return result;
}

}  // namespace

void expectLayer(const LayerCase& test, float tolerance) {
  SCOPED_TRACE(test.name);
  ModelBuilder builder;
  std::vector<Value> inputs;
  for (const Values& input : test.inputs) inputs.push_back(builder.input(input.dims, input.encoding));
  const Layer layer =
      builder.addLayer(test.layer.type, inputs, 1, test.layer.blobs, test.expected.encoding);
  test.layer.setParams(layer);
  builder.output(builder.inferShapes(layer).front());
  const Dimensions dims = layer.output().dims;

  Buffer output(dims, test.expected.encoding.type);
  ASSERT_EQ(run(builder.finish(), test.inputs, output), test.result);
  if (test.result != kOk) return;
  EXPECT_EQ(dims, test.expected.dims);
  EXPECT_THAT(output.values(),
              testing::Pointwise(testing::FloatNear(tolerance), test.expected.values));
}

}  // namespace lowlux::vynet
