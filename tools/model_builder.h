// Makes the image and the weights of a network, with the library's own objects and planner.
//
//   ModelBuilder builder;
//   Value x = builder.input({1, 3, 64, 64});
//   x = builder.add(OpType::kConvolution, {x}, params, {Blob(weights, VYN_LAYOUT_FILTERS)});
//   builder.output(x);
//   const Model model = builder.finish();
//
// Layers run in the order in which they were added. What cannot be built throws std::runtime_error.
#pragma once

#include <optional>
#include <vector>

#include "vynet/runtime/layer_classes.h"

namespace lowlux::vynet {

struct Model {
  std::vector<u8> image;
  std::vector<u8> weights;
};

// How a tensor holds its values.
struct Encoding {
  DataType type = VYN_DATATYPE_FLOAT32;
  float scale = 1;
  i32 zeroPoint = 0;
  Layout layout = VYN_LAYOUT_NCHW;
};

// Floats, bytes or 32-bit integers for the weights.
struct Blob {
  template <typename T>
  explicit Blob(const std::vector<T>& values, Layout layout = VYN_LAYOUT_PER_CHANNEL,
                i32 zeroPoint = 0)
      : bytes(reinterpret_cast<const u8*>(values.data()),
              reinterpret_cast<const u8*>(values.data() + values.size())),
        encoding{std::is_same_v<T, float> ? VYN_DATATYPE_FLOAT32
                 : std::is_same_v<T, u8>  ? VYN_DATATYPE_U8
                                          : VYN_DATATYPE_INT32,
                 1, zeroPoint, layout},
        dims{1, static_cast<i32>(values.size())} {}

  std::vector<u8> bytes;
  Encoding encoding;
  Dimensions dims;
};

// A tensor of the net that is being built.
enum class Value : Offset {};

// Leaves a layer the defaults of its class.
struct NoParams {};

class ModelBuilder {
 public:
  // `build` is the last number of the model's version, on which the planner's offsets depend.
  explicit ModelBuilder(u32 build = 72);

  // The caller's buffers start with the encoding of their tensors.
  Value input(const Dimensions& dims, const Encoding& encoding = {});
  void output(Value value);

  // A layer with one output, whose shape is known at once. It is encoded like the first input
  // unless something else is given.
  template <typename Params = NoParams>
  Value add(OpType type, const std::vector<Value>& inputs, const Params& params = {},
            const std::vector<Blob>& blobs = {}, std::optional<Encoding> encoding = {}) {
    const Layer layer = addLayer(type, inputs, 1, blobs, encoding);
    if constexpr (!std::is_empty_v<Params>) layer.params<Params>() = params;
    return inferShapes(layer).front();
  }

  // The same in two steps, for any number of outputs. Set the parameters in between.
  Layer addLayer(OpType type, const std::vector<Value>& inputs, int outputs,
                 const std::vector<Blob>& blobs = {}, std::optional<Encoding> encoding = {});
  std::vector<Value> inferShapes(const Layer& layer);

  VynNet* net() { return reinterpret_cast<VynNet*>(image_.data()); }
  VynTensor& tensor(Value value) { return objectAt<VynTensor>(net(), static_cast<Offset>(value)); }

  // Gives the layers their kernels and the tensors their places: those that are never needed at the
  // same time share their bytes. Call it once.
  Model finish();

 private:
  Offset newTensor(const Encoding& encoding);
  Offset newBlob(const Blob& blob);
  void fill(VynArray& array, const std::vector<Offset>& elements);
  void fill(VynList& list, const std::vector<Offset>& elements);
  std::vector<Offset> allOps() const;
  void plan();
  Model store();

  std::vector<u8> image_;
  std::vector<u8> weights_;
  std::vector<Offset> tensors_, inputOps_, middleOps_, outputOps_;
};

}  // namespace lowlux::vynet
